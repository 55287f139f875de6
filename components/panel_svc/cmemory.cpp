/*
 * Wraps malloc and free to count the live blocks of each size class, along with the highest count
 * so far. A header before each block keeps its size, by which freeing finds the class that
 * allocating counted in; a block must therefore go back through cmemory_free(). One mutex guards
 * the counts and isn't held while memory is allocated, freed or the table printed.
 */
#include "panel_svc/cmemory.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <bit>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <string>

#include "runtime/tal_log.h"

namespace {

constexpr size_t CLASS_COUNT = 18;

// The alignment pads the header, so that the block behind it is aligned for every ordinary type,
// as malloc's own would be.
struct alignas(std::max_align_t) HEAD_S {
    size_t size;
};

struct CLASS_S {
    unsigned cur_cnt = 0;
    unsigned max_cnt = 0;
};

struct STATE_S {
    std::atomic<bool> initialised = false;
    std::mutex mtx;  // guards everything below
    std::array<CLASS_S, CLASS_COUNT> classes;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

void count_in(size_t index) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    CLASS_S& counts = st.classes[index];
    // The live count rises first, so the new block is part of the peak.
    counts.max_cnt = std::max(counts.max_cnt, ++counts.cur_cnt);
}

bool count_out(size_t index) {
    STATE_S& st = state();
    const std::lock_guard lock(st.mtx);
    // The count is unsigned: taking 1 from 0 would wrap to a huge number.
    if (st.classes[index].cur_cnt == 0) return false;
    --st.classes[index].cur_cnt;
    return true;
}

std::array<CLASS_S, CLASS_COUNT> counts_now() {
    const std::lock_guard lock(state().mtx);
    return state().classes;
}

}  // namespace

int cmemory_init() {
    if (state().initialised.exchange(true)) PR_DEBUG("cmemory is inited");
    return OPRT_OK;
}

void* cmemory_malloc(size_t size) {
    // Keeps the sum with the header from wrapping round to a small allocation.
    if (size > PTRDIFF_MAX - sizeof(HEAD_S)) return nullptr;
    auto* head = static_cast<HEAD_S*>(std::malloc(sizeof(HEAD_S) + size));
    if (!head) return nullptr;
    head->size = size;
    // The class is the number of bits in the size: 0 falls in class 0, 100 in 7, 131071 in 17.
    // 131072 needs 18 bits and isn't counted.
    if (const size_t index = std::bit_width(size); index < CLASS_COUNT) count_in(index);
    return head + 1;
}

void* cmemory_calloc(size_t count, size_t size) {
    size_t bytes = 0;
    // A wrapped product would yield a block smaller than the caller expects.
    if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
    void* block = cmemory_malloc(bytes);
    return block ? std::memset(block, 0, bytes) : nullptr;
}

void cmemory_free(void* block) {
    if (!block) return;
    HEAD_S* head = static_cast<HEAD_S*>(block) - 1;
    const size_t index = std::bit_width(head->size);
    if (index < CLASS_COUNT && !count_out(index))
        PR_ERR("__manager_info.cur_cnt[%u] can't be 0.", unsigned(index));
    std::free(head);
}

void cmemory_dump() {
    const std::string rule(100, '#');
    std::printf("%s\n\tmax_mem_size\tcur_cnt\tmax_cnt\n", rule.c_str());
    // `limit` is 2 to the power of the class, just above its largest size, so the totals are upper
    // bounds: three blocks of 100 bytes count as 384. The peaks that max_total adds up may have
    // occurred at different times.
    unsigned limit = 1, cur_total = 0, max_total = 0;
    for (const CLASS_S& counts : counts_now()) {
        std::printf("\t\t%u\t%u\t\t%u\n", limit, counts.cur_cnt, counts.max_cnt);
        cur_total += limit * counts.cur_cnt;
        max_total += limit * counts.max_cnt;
        limit *= 2;
    }
    std::printf("\n\tcur_total_size %u.\n", cur_total);
    std::printf("\tmax_total_size %u.\n", max_total);
    std::printf("%s\n", rule.c_str());
    std::fflush(stdout);
}
