// The names of this gateway's scenes: each stands for one rule, the newest. Case
// and blanks make no difference. Rules of the cluster have no names here.
//
// Call from any thread. Before the init, changes give -2.
#pragma once

#include <string>
#include <string_view>

int scene_linkage_name_init();

// 0: fit. -2: empty, or more than 127 characters. -4: it has punctuation, and the
// application is not ready yet.
int scene_linkage_name_check(std::string_view name);

int scene_linkage_name_add(int linkage_type, std::string_view name, std::string_view rule_id);
int scene_linkage_name_del(int linkage_type, std::string_view rule_id);
int scene_linkage_name_del_all(int linkage_type);
std::string scene_linkage_name_find(std::string_view name);  // the rule's id; empty: none

// The application has started, whatever it passes; that is given back. From now on
// the parser registers names.
int scene_linkage_set_app_inited(int inited);
int scene_linkage_oneclick_get_name_enable_get();

void scene_linkage_name_id_update_notify();  // the rules in force have changed
