// What goes into an archive, and where it goes back to: lists of rows.
//
// Collecting reads what is live, and disturbs no save. Installing writes what
// the host and the group table keep in memory and would write back, so it belongs
// to the start, before they run: see staged.h.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "gateway_replacement/archive/ty_tar.h"

enum class CONTENT_HOME_E {
    storage,  // the host's two folders
    backup,
    groups,  // the folder of the group table
    table,   // of the record store, as a dump
    key,     // of the key-value store
};

enum class CONTENT_RULE_E {
    put,      // what the archive lacks stays
    mirror,   // what the archive lacks goes
    absence,  // only that: the file tells of this gateway's own doings
};

struct CONTENT_S {
    std::string_view name;  // in the archive
    CONTENT_HOME_E home;
    CONTENT_RULE_E rule = CONTENT_RULE_E::put;
    bool required = false;         // in a backup
    std::string_view source = {};  // the table or the key
};
using CONTENTS = std::span<const CONTENT_S>;

extern const CONTENTS CONTENTS_DEVICE_TABLE;
extern const CONTENTS CONTENTS_ZONES;
extern const CONTENTS CONTENTS_NETWORK;      // only for a take-over
extern const CONTENTS CONTENTS_GP_SWITCHES;  // installed with the network
extern const CONTENTS CONTENTS_MARKERS;
extern const CONTENTS CONTENTS_RECORDS;
extern const CONTENTS CONTENTS_USER_DEVICES;
extern const CONTENTS CONTENTS_GROUPS;

constexpr char FILE_DEVICE_FLAG[] = "devflag.ini";
constexpr char FILE_DEVICES_0[] = "devices.txt";
constexpr char FILE_DEVICES_1[] = "devices1.txt";
constexpr char FILE_ZONES[] = "iaszone.txt";
constexpr char FILE_NETWORK_FLAG[] = "zigbee_net_valid_flag";
constexpr char FILE_NETWORK_1[] = "zigbeeNetInfo.txt";
constexpr char FILE_NETWORK_0[] = "zigbeeNetInfo_bak.txt";

constexpr uint16_t CONTENTS_APP_VER = 1;  // of a backup whose records these rows can take

using CONTENTS_LIST = std::initializer_list<CONTENTS>;

// What isn't there is left out; what can't be read is a failure.
int contents_collect(CONTENTS_LIST lists, ARCHIVE& archive);
ARCHIVE contents_select(CONTENTS_LIST lists, const ARCHIVE& archive);
// Whether all that is required is there, and the dumps parse.
bool contents_check(CONTENTS_LIST lists, const ARCHIVE& archive);
// May be repeated after a power cut. Records reach the disk with rcd_db_save_all.
int contents_install(CONTENTS_LIST lists, const ARCHIVE& archive);

// --- dumps: the table's room, then for each record L, K, key, D, value; all le32

// -6: the table is empty or not open.
int change_rcd_to_normal(std::string_view table, std::string& dump);
// Records that the dump lacks stay. -2, and nothing is written, unless it parses whole.
int change_normal_to_rcd(std::string_view dump, std::string_view table);
