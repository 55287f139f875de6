// The store keeps translation files on disk, and the loaded ones in step with them.
//
//   rori_matter_trans_file_storage(name, text);        // into the folder
//   if (gw_matter_trans_file_add(name, 3) != 0)        // into the table, and into use
//       gw_matter_trans_file_discard(name);
//
// A file counts once its record in the table "trans_file_node" is on disk, so a power
// cut leaves the old one or the new one. Files without a record are left alone: the
// installer's mode has a table of its own for the same folder.
//
// Call from any thread. One lock is held over the disk work and its logs; translations
// never wait for it. Results: 0; -1 a bad name, or before the init; -6 no such record;
// else those of the parser and of the record store.
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "dp_engine/store/file_name.h"

// Loads the built-in file and the stored ones. A record whose file is gone is
// forgotten; one whose file is damaged waits for a download.
int gw_matter_trans_file_init(std::string_view directory, int trans_file_number);

// Only a text that parses is written.
int rori_matter_trans_file_storage(std::string_view name, std::string_view content);
// Takes the place of an earlier file of its key, with no moment between them. On a
// failure that one stays. -1 also when the store is full.
int gw_matter_trans_file_add(std::string_view name, int pro_type);
inline constexpr auto& gw_matter_trans_file_update = gw_matter_trans_file_add;
int gw_matter_trans_file_discard(std::string_view name);  // unless a record names it

int gw_matter_trans_file_remove(std::string_view file_key);
// All files and records go; those that are loaded stay in use.
int gw_matter_trans_file_reset();

// 1: it is loaded.
int gw_matter_trans_file_key_exist(std::string_view element1, std::string_view element2,
                                   int pro_type);
int gw_matter_trans_file_version_get(std::string_view file_key, std::string& version);
int gw_matter_trans_file_count();      // of the records
bool gw_matter_trans_file_has_room();  // for one more; logs when it has not

// Told of a key that had no file loaded and has got one, with no lock held. What a start
// loads is no news.
void gw_matter_trans_file_set_added_cb(std::function<void(std::string_view file_key)> tell);
