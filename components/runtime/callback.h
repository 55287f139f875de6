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

// Tells callbacks apart: that of the same plain function, or of the same lambda of the
// source whatever it captured, is the same. A function whose signature only converts to the
// callback's cannot be told from others like it, so it has none.
//
// Not inline: gcc 12 would warn of an uninitialized pointer inside std::function.
template <class R, class... A>
[[gnu::noinline]] const void* callback_identity(const std::function<R(A...)>& fn) {
    if (!fn) return nullptr;
    const bool is_told = fn.template target<R (*)(A...)>() || !fn.target_type().__is_pointer_p();
    return is_told ? callback_address(fn) : nullptr;
}

template <class R, class... A>
bool same_callback(const std::function<R(A...)>& a, const std::function<R(A...)>& b) {
    return callback_address(a) == callback_address(b) && (!a || callback_identity(a));
}
