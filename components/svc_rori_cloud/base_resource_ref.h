// A handle on something that several modules use: it is released with the last
// copy of the handle, by the deleter that it was made with.
#pragma once

#include <memory>

using BASE_RESOURCE_REF_S = std::shared_ptr<void>;
