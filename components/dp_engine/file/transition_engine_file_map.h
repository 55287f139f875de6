// The translation files that are loaded, by their keys.
//
// Call from any thread: nothing here waits, and the lock is the last one taken.
// Who holds a file keeps it, whatever becomes of its key meanwhile.
#pragma once

#include "dp_engine/file/trans_file.h"

inline int transition_file_map_init() {  // nothing to do
    return 0;
}

void _insert_to_file_map(TRANS_FILE_PTR file);  // in the place of one of the same key
// Parses and inserts; results as trans_file_parse.
int transition_file_map_create_node(std::string_view text, std::string_view file_key);

TRANS_FILE_PTR transition_file_map_find_by_file_key(std::string_view file_key);  // null: none
inline int transition_file_map_check_exist(std::string_view file_key) {          // 1 or 0
    return transition_file_map_find_by_file_key(file_key) != nullptr;
}

int transition_file_map_delete(std::string_view file_key);  // -6: none
int transition_file_map_clear();
