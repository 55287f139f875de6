// A few callbacks that are all told the same, in the order of their coming.
//
// Call from any thread. They run with no lock held, so they may add further ones.
#pragma once

#include <cstddef>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

template <class CALLBACK, size_t MAX>
class Listeners final {
public:
    // False: there are MAX.
    bool add(CALLBACK callback) {
        const std::lock_guard lock(mtx_);
        if (all_->size() == MAX) return false;
        auto more = std::make_shared<LIST>(*all_);
        more->push_back(std::move(callback));
        all_ = std::move(more);
        return true;
    }

    bool empty() const { return now()->empty(); }

    template <class... ARGS>
    void tell(const ARGS&... args) const {
        const auto all = now();
        for (const CALLBACK& callback : *all) callback(args...);
    }

private:
    using LIST = std::vector<CALLBACK>;

    std::shared_ptr<const LIST> now() const {
        const std::lock_guard lock(mtx_);
        return all_;
    }

    mutable std::mutex mtx_;  // guards the pointer
    std::shared_ptr<const LIST> all_ = std::make_shared<LIST>();
};

// One callback, or a table of them, which a later one replaces. It may be empty.
template <class CALLBACK>
class Listener final {
public:
    void set(CALLBACK callback) {
        const std::lock_guard lock(mtx_);
        std::swap(callback_, callback);
    }

    CALLBACK get() const {
        const std::lock_guard lock(mtx_);
        return callback_;
    }

    template <class... ARGS>
    void tell(const ARGS&... args) const {
        if (const CALLBACK callback = get()) callback(args...);
    }

private:
    mutable std::mutex mtx_;  // guards the callback
    CALLBACK callback_;
};
