// What the panel tells the cloud that its screen can show, and whether its home is active.
//
// The cloud shapes its lists by that rule. It is reported at a connect, once after the
// binding and once after each upgrade; a later change of the rule reports nothing. The
// cloud then says that the home is ready, and only an active home is synced.
// Call from any thread.
#pragma once

#include <string>
#include <string_view>

struct TY_CTRL_SHOW_RULE_S {
    std::string dp_type;       // the style of DPs
    std::string category_arr;  // codes with commas between; those of IR devices begin "ir_"
};

// The numbers: 1 it hasn't, 2 it has.
struct TY_CTRL_DEV_RULE_S {
    int media = 0;
    int shortcut = 0;
    TY_CTRL_SHOW_RULE_S show_rule;
    int universal_switch = 0;
};

int rori_ctrl_dev_ability_init();

// Both: -23 before the init.
// Other numbers than 1 and 2, and empty texts, keep what is set.
int rori_ctrl_center_set_dev_ability(const TY_CTRL_DEV_RULE_S& rule);
int ability_rule_category_add(std::string_view categories);  // "cjkg,clkg"

int rori_ctrl_http_report_dev_ability();  // waits for the cloud; 0 also when it is done already

int rori_ctrl_set_active(bool active);  // in memory
bool rori_ctrl_get_active();

// For the start and the reset.
int __ability_report_load_cb(std::string_view key, std::string_view value);
void ctrl_ability_forget();
