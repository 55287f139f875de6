// The start of the panel's utilities, and what is too small for a file.
#pragma once

#include <cstddef>

int rori_ctrl_utils_init();  // cmemory.h and gw_thread_pool_encap.h

// The nodes of a list that is chained by their member `next`.
template <class Node>
size_t cc_slist_count(const Node* first) {
    size_t count = 0;
    for (; first; first = first->next) ++count;
    return count;
}
