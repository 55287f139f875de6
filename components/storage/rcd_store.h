// The open databases of one directory, and the timers that save them.
//
// Timers start when something is due and are not put off by further changes,
// so a database that changes all the time is saved all the same. The jobs have a
// thread of their own: the temporary ones may all be waiting for the cloud.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>

#include "storage/rcd_db.h"
#include "storage/rcd_table.h"
#include "storage/store_file.h"

struct RCD_PERIODS_S {
    uint32_t save_ms = 1'000;
    uint32_t backup_ms = 60'000;
    uint32_t merge_check_ms = 600'000;
    uint32_t merge_delay_ms = 60'000;
};

class RcdStore final {
public:
    explicit RcdStore(const RCD_PERIODS_S& periods = {}) : periods_(periods) {}

    int init(std::string_view path);
    int create(std::string_view name, uint32_t rawdata_max, const RCD_DB_EXT_S& ext);
    int drop(std::string_view name);
    int names(std::vector<std::string>& names);
    int is_exist(std::string_view name, bool& exists);
    int save_all();

    // Does `work` on an open database, then starts the timers that it needs.
    // OPRT_COM_ERROR when none of that name is open.
    int with(std::string_view name, const std::function<int(RcdTable&)>& work);

    int copy_check(std::string_view name);
    int copy_remove(std::string_view name);

private:
    struct OPEN_S;  // a database with its timers
    using OPEN = std::shared_ptr<OPEN_S>;

    int check_name(std::string_view name);
    OPEN find(std::string_view name);

    const RCD_PERIODS_S periods_;

    // Held while files of a database are opened or deleted. Locked first.
    std::mutex files_mtx_;

    std::mutex mtx_;   // guards everything below, never held over other work
    std::string dir_;  // ends with '/'; empty until init has succeeded
    STORE_KEY key_{};
    std::map<std::string, OPEN, std::less<>> open_;
};
