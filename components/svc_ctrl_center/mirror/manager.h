// The state that the files of mirror/ share. Nobody else includes it.
#pragma once

#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "svc_ctrl_center/mirror/devices.h"
#include "svc_ctrl_center/mirror/products.h"
#include "svc_ctrl_center/mirror/rooms.h"
#include "svc_ctrl_center/mirror/schemas.h"
#include "svc_ctrl_center/mirror/store.h"

// Records by their key, in the order in which they came.
template <class Key, class Record>
class CtrlTable final {
public:
    using PTR = std::shared_ptr<const Record>;

    PTR find(const auto& key) const {
        const auto it = index_.find(key);
        return it == index_.end() ? nullptr : *it->second;
    }
    std::vector<PTR> all() const { return {records_.begin(), records_.end()}; }
    std::vector<Key> keys() const {
        std::vector<Key> keys;
        for (const auto& entry : index_) keys.push_back(entry.first);
        return keys;
    }
    size_t size() const { return index_.size(); }

    // In the place of the one before, or at the end.
    void put(const Key& key, PTR record) {
        const auto [it, is_new] = index_.try_emplace(key);
        if (is_new) it->second = records_.emplace(records_.end());
        *it->second = std::move(record);
    }
    PTR take(const auto& key) {
        const auto it = index_.find(key);
        if (it == index_.end()) return nullptr;
        PTR record = std::move(*it->second);
        records_.erase(it->second);
        index_.erase(it);
        return record;
    }
    void clear() {
        index_.clear();
        records_.clear();
    }

private:
    std::list<PTR> records_;
    std::map<Key, typename std::list<PTR>::iterator, std::less<>> index_;
};

struct TY_CTRL_MGR_S {
    // Held while a device is written to the store or leaves it, and taken before `mutex`. The
    // writer fetches the record inside it, so no old text overwrites a newer one.
    std::mutex store_mutex;

    std::mutex mutex;  // guards everything below
    CtrlTable<std::string, RORI_DEV_DATA_S> devs;
    // Of each device: who carries its traffic, its node id, its id.
    std::set<std::tuple<std::string, std::string, std::string>> routes;
    CtrlTable<std::string, RORI_CTRL_PROD_STD_S> prods;
    CtrlTable<std::string, TY_CTRL_SCHEMA_S> schemas;
    CtrlTable<int32_t, TY_CTRL_ROOM_S> rooms;
    TY_CTRL_STORE_LIMIT_S limit;
};

// Never destroyed: threads may still use it while the process exits.
inline TY_CTRL_MGR_S& rori_ctrl_get_mgr() {
    static auto* ctrl_mgr = new TY_CTRL_MGR_S;
    return *ctrl_mgr;
}
