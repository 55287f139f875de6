// The panel's small helpers.
#include <gmock/gmock.h>
#include <cstring>

#include <numeric>

#include "panel_svc/cc_c_utils_init.h"
#include "panel_svc/cmemory.h"
#include "panel_svc/gw_thread_pool_encap.h"
#include "panel_svc/protected_string_supreme.h"
#include "panel_svc/rori_base_event.h"
#include "panel_svc/rori_transport.h"
#include "panel_svc/rori_uf_db.h"
#include "storage/store_file.h"
#include "tests/eventually.h"
#include "tests/temp_dir.h"

namespace {

using testing::HasSubstr;

TEST(PanelEvents, ArriveRightAfterTheSubscription) {
    ASSERT_EQ(rori_base_event_init(), 0);
    const std::string name(32, 'n'), desc(40, 'd');
    int heard = 0;
    const EVENT_SUBSCRIBE_CB hear = [&](void* data) {
        heard += *static_cast<int*>(data);
        return 0;
    };
    int five = 5;
    ASSERT_EQ(rori_base_event_subscribe(name, desc, hear), 0);
    EXPECT_EQ(rori_base_event_publish(name, &five), 0);
    EXPECT_EQ(rori_base_event_unsubscribe(name, desc, hear), 0);
    (void)rori_base_event_publish(name, &five);
    EXPECT_EQ(heard, 5);

    EXPECT_EQ(rori_base_event_subscribe(name + 'n', desc, hear), -2);
    EXPECT_EQ(rori_base_event_publish(""), -2);
    EXPECT_EQ(rori_base_event_subscribe(name, "", hear), OPRT_EVENT_INVALID_DESC);
}

TEST(PanelTasks, OfOneSlotKeepTheirOrder) {
    ASSERT_EQ(rori_ctrl_utils_init(), 0);
    GW_THRD_POOL_HDL normal = nullptr, fast = nullptr;
    GW_THRD_TEMP_HDL temp;
    const std::function<int(TP_ENCAP_TASK_S)> starts[] = {
        std::bind_front(gw_tp_encap_start_normal, &normal),
        std::bind_front(gw_tp_encap_start_fast, &fast),
        std::bind_front(gw_tp_encap_start_temp, &temp),
        gw_tp_encap_start_common_normal,
        gw_tp_encap_start_common_fast,
        gw_tp_encap_start_common};
    std::vector<int> expected(100);
    std::iota(expected.begin(), expected.end(), 0);
    for (const auto& start : starts) {
        std::vector<int> order;
        std::atomic<bool> done = false;
        for (const int i : expected) ASSERT_EQ(start({"add", [&, i] { order.push_back(i); }}), 0);
        ASSERT_EQ(start({"end", [&] { done = true; }}), 0);
        ASSERT_TRUE(eventually([&] { return done.load(); }));
        EXPECT_EQ(order, expected);
        EXPECT_EQ(start({"nothing"}), -2);
    }
}

TEST(PanelTasks, WithoutASlotRunBesideOneThatWaits) {
    std::promise<void> second;
    std::atomic<bool> done = false;
    const auto wait = [&, ran = second.get_future().share()] {
        ran.wait();
        done = true;
    };
    ASSERT_EQ(gw_tp_encap_start_temp(nullptr, {"first", wait}), 0);
    const auto promise = std::make_shared<std::promise<void>>(std::move(second));
    ASSERT_EQ(gw_tp_encap_start_temp(nullptr, {"second", [promise] { promise->set_value(); }}), 0);
    EXPECT_TRUE(eventually([&] { return done.load(); }));
}

TEST(GuardedString, RefusesCutsAndNoticesDamage) {
    EXPECT_FALSE(protected_string_new(6, "sixsix"));
    EXPECT_FALSE(protected_string_new(0, ""));
    char* text = protected_string_new(6, "five5");
    ASSERT_STREQ(text, "five5");
    EXPECT_EQ(protected_string_copy(text, "eight888"), OPRT_STRING_CUT);
    EXPECT_STREQ(text, "eight");
    for (const int damaged : {6, 13, -8, -4, -1}) {  // the trailer, the mark, the capacity
        EXPECT_EQ(protected_string_check(text), 0);
        text[damaged] ^= 0x40;
        EXPECT_NE(protected_string_check(text), 0) << damaged;
        text[damaged] ^= 0x40;
    }
    protected_string_free(text);
}

TEST(CountedMemory, IsClearedAlignedAndCountedByClass) {
    cmemory_free(std::memset(cmemory_malloc(64), 0xFF, 64));
    auto* cleared = static_cast<char*>(cmemory_calloc(8, 8));
    EXPECT_EQ(std::count(cleared, cleared + 64, 0), 64);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(cleared) % alignof(std::max_align_t), 0u);
    EXPECT_FALSE(cmemory_calloc(SIZE_MAX / 2 + 2, 2));
    EXPECT_FALSE(cmemory_malloc(SIZE_MAX));
    std::vector<void*> blocks = {cleared};
    for (const size_t size : {0, 1, 2, 3, 131071, 131072}) blocks.push_back(cmemory_malloc(size));
    for (void* block : blocks) cmemory_free(block);

    void* live = cmemory_malloc(3);
    testing::internal::CaptureStdout();
    cmemory_dump();
    const std::string dump = testing::internal::GetCapturedStdout();
    EXPECT_THAT(dump, HasSubstr("\t\t1\t0\t\t1\n\t\t2\t0\t\t1\n\t\t4\t1\t\t2\n"));
    EXPECT_THAT(dump, HasSubstr("\tcur_total_size 4.\n\tmax_total_size 131211.\n"));
    cmemory_free(live);
}

TEST(UserParam, StaysWholeWhenAWriteFails) {
    const TempDir dir;
    std::filesystem::current_path(dir.path());
    std::string text;
    EXPECT_EQ(uf_user_param_read(text), OPRT_UF_READ_FAILED);
    put_file("user_param_key", "");
    EXPECT_EQ(uf_user_param_read(text), OPRT_UF_READ_FAILED);
    EXPECT_EQ(uf_user_param_write(""), -2);
    ASSERT_EQ(uf_user_param_write("ten bytes."), 0);
    store_fault_set(2, STORE_FAULT_E::fail);  // the write itself
    EXPECT_EQ(uf_user_param_write("another text"), -1);
    EXPECT_EQ(uf_user_param_read(text), 0);
    EXPECT_EQ(text, "ten bytes.");
}

TEST(TransportList, HoldsTwo) {
    RORI_TRANSPORT_LIST list = rori_transport_list_create();
    const BASE_RESOURCE_REF_S tcp = std::make_shared<int>(), tls = std::make_shared<int>();
    EXPECT_EQ(rori_transport_list_add(list, tcp, "tcp") | rori_transport_list_add(list, tls, "tls"),
              0);
    EXPECT_EQ(rori_transport_list_add(list, tcp, "third"), OPRT_TRANSPORT_LIST_FULL);
    EXPECT_EQ(rori_transport_list_find(list, "tls"), tls);
    EXPECT_FALSE(rori_transport_list_find(list, "third"));
    rori_transport_list_free(list);
    EXPECT_EQ(tls.use_count(), 1);
}

}  // namespace
