// Objects by name: how the parts of an application find each other at run time.
//
// An object belongs to whoever registers it, is never removed, and carries 64
// flag bits. Register and read a pointer as the same class: one with several
// bases has several addresses. Call from any thread.
#pragma once

#include <cstdint>
#include <string>

namespace ravlo {

// Base of application objects that are found by name.
class MD {
public:
    virtual ~MD() = default;
};

}  // namespace ravlo

void obj_registry_add(void* object, const std::string& name);  // the first of a name stays
void* obj_registry_get(const std::string& name);               // null: nobody has that name
void* obj_registry_wait(const std::string& name);              // until somebody registers it

uint64_t obj_registry_get_flags(const std::string& name);
// 1, or 0 when there is no such name or object.
int obj_registry_set_flags(const std::string& name, uint64_t bits);
int obj_registry_clear_flags(const std::string& name, uint64_t bits);
int obj_registry_set_flags_of(const void* object, uint64_t bits);
int obj_registry_clear_flags_of(const void* object, uint64_t bits);

std::string obj_registry_dump();  // always empty
