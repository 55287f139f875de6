// A wait for an answer, with a time limit.
//
//   register_notify_handle(handle, on_end, 3000);
//   send(request);
//   ... in the thread of the answer: notify_handle_finish(handle);
//
// Whichever comes first ends the wait, with one call of the callback: in the
// answering thread or on "sys_timer", with no lock held. A handle serves one wait
// at a time; a new registration forgets the one that is still open.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>

enum NOTIFY_STATUS_E { NOTIFY_FINISH = 0, NOTIFY_ERROR = 1, NOTIFY_TIMEOUT = 2 };
using NOTIFY_CB = std::function<void(NOTIFY_STATUS_E status, int code)>;  // code: of an error

struct NOTIFY_HANDLE_S;
using NOTIFY_HANDLE = std::shared_ptr<NOTIFY_HANDLE_S>;

int create_notify_handle(NOTIFY_HANDLE& out);
int register_notify_handle(const NOTIFY_HANDLE& handle, NOTIFY_CB callback, uint32_t timeout_ms);

// -1: nobody waits, or no longer.
int notify_handle_finish(const NOTIFY_HANDLE& handle);
int notify_handle_error(const NOTIFY_HANDLE& handle, int code);
