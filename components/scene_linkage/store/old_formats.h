// Private to store/: the rules that earlier versions kept in the key-value store.
#pragma once

// Deletes them. With `migrate` those of the newer of the two formats go into the tables
// first, and stay where they are until all of them are on disk there.
void scene_linkage_old_data_clean(bool migrate);
