// A gateway's disk with an installer's site on it. The stores open once in a process,
// so each start of the gateway is a child of the caller, which must have no other thread.
#pragma once

#include <functional>
#include <string>

class SiteWorld final {
public:
    explicit SiteWorld(std::string folder) : folder_(std::move(folder)) {}  // ends with '/'

    // These give the status of the child: 0 when `work` gave 0, STORE_FAULT_EXIT after a cut.
    int in_the_mode(const std::function<int()>& work) const;
    int in_normal_mode(const std::function<int()>& work) const;

private:
    int run(bool is_site, const std::function<int()>& work) const;

    const std::string folder_;
};

// In such a child. All that it makes is called after `name`, and saved; one more device
// is not bound.
int fill_stores(const std::string& name, int devices);
std::string stores_shown();

int convert_site();
