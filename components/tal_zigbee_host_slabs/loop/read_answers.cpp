/*
 * Keeps each sent read of two or more attributes and gathers the parts of its answer under it.
 * read_answers_await notes the read after it was sent, read_answers_join matches incoming answers
 * by number, endpoint, cluster and device, and read_answers_step asks for the rest or gives up
 * once due_ms has come. An entry without an answer is merely remembered; its first kept part makes
 * it one that the step looks after.
 */
#include "tal_zigbee_host_slabs/loop/read_answers.h"

#include <algorithm>
#include <deque>
#include <vector>

#include "runtime/bytes.h"
#include "runtime/plat_clock.h"
#include "tal_zigbee_host_slabs/loop/host_state.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr int64_t MEMORY_MS = 10'000;
constexpr int64_t NEXT_PART_MS = 500;
constexpr int64_t REST_MS = 1500;  // whoever has sent a command waits for the answer
constexpr size_t READS_MAX = 500;  // the answers to any more pass as they come

struct READ_S {
    TY_APS_FRAME_S read;
    uint8_t seq;
    std::vector<uint16_t> missing;
    // Has two meanings: without an answer the time to forget the read, with one the time for the
    // step to act on it.
    int64_t due_ms;
    bool is_heard = false;                   // something has come since it was asked last
    std::optional<TY_APS_FRAME_S> answer{};  // all parts so far
};

// Never destroyed: the process may exit meanwhile.
std::deque<READ_S>& awaited() {
    static auto* reads = new std::deque<READ_S>;
    return *reads;
}

// Only where nobody holds one of them, for the others move.
void forget_late() {
    const int64_t now_ms = plat_now_ms();
    std::erase_if(awaited(),
                  [&](const READ_S& one) { return !one.answer && one.due_ms <= now_ms; });
}

READ_S* find(const TY_APS_FRAME_S& answer, uint8_t endpoint) {
    std::deque<READ_S>& reads = awaited();
    const auto found = std::ranges::find_if(reads, [&](const READ_S& one) {
        return one.seq == answer.zclSeq && one.read.dstEp == endpoint &&
               one.read.clusterId == answer.clusterId && one.read.eui64 == answer.eui64;
    });
    return found == reads.end() ? nullptr : &*found;
}

// A read to all endpoints has an answer from each.
READ_S* find(const TY_APS_FRAME_S& answer) {
    if (READ_S* one = find(answer, answer.srcEp)) return one;
    const READ_S* all = find(answer, Z3_ANY_ENDPOINT);
    if (!all || awaited().size() >= READS_MAX) return nullptr;
    // Each endpoint gets an entry of its own, with the full list of missing ids. The entry for all
    // endpoints stays as the pattern for the others until its memory runs out.
    READ_S one = *all;
    one.read.dstEp = answer.srcEp;
    return &awaited().emplace_back(std::move(one));
}

void forget(const READ_S* gone) {
    std::erase_if(awaited(), [&](const READ_S& one) { return &one == gone; });
}

// What a device reports meanwhile is newer than the parts that are kept, which go on behind it.
void renew(const TY_APS_FRAME_S& report) {
    const ZCL_RECORDS_S news = zcl_attribute_records(report.data, report.cmdId);
    for (READ_S& one : awaited()) {
        if (!one.answer || one.answer->eui64 != report.eui64 ||
            one.answer->clusterId != report.clusterId || one.answer->srcEp != report.srcEp ||
            one.answer->mfrCode != report.mfrCode)
            continue;
        ByteWriter renewed;
        for (const ZCL_ATTR_S& old :
             zcl_attribute_records(one.answer->data, one.answer->cmdId).records) {
            const auto found = std::ranges::find(news.records, old.id, &ZCL_ATTR_S::id);
            if (found == news.records.end())
                renewed.bytes(old.record);
            else
                renewed.le16(old.id).u8(0).bytes(found->record.subspan(2));
        }
        one.answer->data = renewed.take();
    }
}

TY_APS_FRAME_S with_refusals(const READ_S& one) {
    constexpr uint8_t TIMEOUT = 0x94;
    ByteWriter out;
    out.bytes(one.answer->data);
    for (const uint16_t id : one.missing) out.le16(id).u8(TIMEOUT);
    TY_APS_FRAME_S answer = *one.answer;
    answer.data = out.take();
    return answer;
}

}  // namespace

void read_answers_await(const TY_APS_FRAME_S& read, const TY_APS_FRAME_S& sent) {
    if (read.cmdType != Z3_CMD_GLOBAL || read.cmdId != ZCL_READ_ATTRIBUTES) return;
    if (sent.sendMode != Z3_SEND_UNICAST) return;
    forget_late();
    READ_S one = {read, sent.zclSeq, {}, plat_now_ms() + MEMORY_MS};
    // The search for the node may have changed the endpoint, and the answer comes from the one
    // really asked.
    one.read.dstEp = sent.dstEp;
    for (ByteReader in(read.data); in.left() >= 2;) one.missing.push_back(in.le16());
    if (one.missing.size() >= 2 && awaited().size() < READS_MAX)
        awaited().push_back(std::move(one));
}

bool read_answers_join(TY_APS_FRAME_S& frame) {
    if (frame.cmdType != Z3_CMD_GLOBAL) return true;
    if (frame.cmdId == ZCL_REPORT_ATTRIBUTES) renew(frame);
    if (frame.cmdId != ZCL_READ_ATTRIBUTES_RESPONSE) return true;
    forget_late();
    READ_S* one = find(frame);
    if (!one) return true;

    const ZCL_RECORDS_S part = zcl_attribute_records(frame.data, frame.cmdId);
    ByteWriter joined;
    if (one->answer) joined.bytes(one->answer->data);
    size_t news = 0;
    for (const ZCL_ATTR_S& record : part.records) {
        // What the device had no room for stays missing and is asked for again. Ids that weren't
        // asked for, or that an earlier part has brought, are left out.
        if (record.status == ZCL_NO_ROOM || std::erase(one->missing, record.id) == 0) continue;
        joined.bytes(record.record);
        ++news;
    }
    if (news == 0 && one->is_heard) return false;  // a repeat
    // Of 1, 2 and 3 asked for, a part with 1 and 2 is kept and 3 stays missing; once 3 comes, the
    // joined answer goes on. If the first frame brings all, it passes as it came. An answer to a
    // repeated read that brings nothing new ends the waiting.
    if (news > 0 && part.whole && !one->missing.empty()) {
        frame.data = joined.take();
        one->answer = frame;
        one->is_heard = true;
        one->due_ms = plat_now_ms() + NEXT_PART_MS;
        return false;
    }
    if (one->answer) {
        one->answer->data = joined.take();
        frame = with_refusals(*one);
    }
    forget(one);
    return true;
}

void read_answers_step(const std::function<std::optional<uint8_t>(const TY_APS_FRAME_S&)>& ask,
                       const std::function<void(const TY_APS_FRAME_S&)>& pass) {
    const int64_t now_ms = plat_now_ms();
    // Passed on only after the loop, so that nothing `pass` does to the list can disturb it.
    std::vector<TY_APS_FRAME_S> over;
    forget_late();
    for (READ_S& one : awaited()) {
        if (!one.answer || one.due_ms > now_ms) continue;
        ByteWriter ids;
        for (const uint16_t id : one.missing) ids.le16(id);
        one.read.data = ids.take();
        // Asks again only if the last asking brought something. A part at 0 ms leads to a new read
        // at 500, and without any reply the answer is closed at 2000.
        if (const auto seq = one.is_heard ? ask(one.read) : std::nullopt) {
            one.seq = *seq;
            one.is_heard = false;
            one.due_ms = now_ms + REST_MS;
        } else {
            over.push_back(with_refusals(one));
            // Its due_ms has passed already, so the next forget_late removes it.
            one.answer.reset();  // so it is forgotten
        }
    }
    for (const TY_APS_FRAME_S& answer : over) pass(answer);
}

int64_t read_answers_due_ms() {
    int64_t due_ms = HOST_NEVER_MS;
    for (const READ_S& one : awaited())
        if (one.answer) due_ms = std::min(due_ms, one.due_ms);
    return due_ms;
}
