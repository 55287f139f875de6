// What a std::function can tell about the code it calls.
//
// Logs and health events name a callback by `callback_address`: the address
// of a plain function, for a lambda that of its type's record. The program's
// symbol table turns either into a name.
#pragma once

#include <functional>
#include <typeinfo>

template <class R, class... A>
const void* callback_address(const std::function<R(A...)>& fn) {
    if (!fn) return nullptr;
    if (const auto* plain = fn.template target<R (*)(A...)>())
        return reinterpret_cast<const void*>(*plain);
    return &fn.target_type();
}

// The same plain function, or the same lambda of the source whatever it
// captured. A function whose signature only converts to the callback's cannot
// be told from others like it, so it equals none.
template <class R, class... A>
bool same_callback(const std::function<R(A...)>& a, const std::function<R(A...)>& b) {
    if (callback_address(a) != callback_address(b)) return false;
    return !a || a.template target<R (*)(A...)>() || !a.target_type().__is_pointer_p();
}
