// Archives that wait in the backup folder for the next start.
//
// The host, the group table and the list of user devices write their memory back
// over their files, so nothing is installed while they run. A step checks its
// archive, keeps it here, and then writes the state, which commits it:
//
//   gw_fr_download   a backup, still encrypted   restore state 3: installed, and it stays
//   gw_fr.tar        on B, A's network           job state 3: its zones are, and it stays
//   backup.tar       on B, its own files         job state 0: tables and zones are installed
//   dev_fr.tar       on A, the new device        merged into the tables
//
// All that doesn't stay or wait is removed. Any of it may be cut and done again.
#pragma once

#include <string_view>

#include "gateway_replacement/archive/backup_file.h"

enum class STAGED_E { backup, other_network, own_files, new_device };

// At the start: the stores are open, and neither the host nor the SDK runs.
void staged_install();
// Whether that has failed for this one; its restore or job must not go on then.
bool staged_has_failed(STAGED_E which);

// From the lanes, and at a reset.
int staged_backup_keep(std::string_view file, std::string_view key);
int staged_keep(STAGED_E which, const ARCHIVE& archive);  // any but the backup
int staged_read(STAGED_E which, BACKUP_S& kept);          // -6: there is none
int staged_remove(STAGED_E which);
