// Matter devices that the cloud gives this gateway: the topology's manager for them.
//
//   details -> bound -> "is it mine?" every 5 s -> confirmed: "mat.rb.event"
//
// A device that the cloud doesn't confirm in three requests is unbound. A restart
// forgets the question, and the device stays.
//
// Events are published with no lock held; their data is borrowed.
#pragma once

#include <cstdint>
#include <string>

int subdev_matter_init();  // later calls change nothing

constexpr char MATTER_RELABIND_EVENT[] = "mat.rb.event";
struct MATTER_RELABIND_S {
    std::string dev_id;
    std::string node_id;  // in the Matter fabric; may be empty
    int bind_type = 0;
    int reset_attr = 0;
};

constexpr char MATTER_TPUNBIND_EVENT[] = "mat.ub.event";  // the cloud takes it away
struct MATTER_TPUNBIND_S {
    std::string dev_id;
};
