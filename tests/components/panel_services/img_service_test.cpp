// The image service, with the test as the web.
#include "panel_services/img_service.h"

#include <gmock/gmock.h>

#include "eventually.h"
#include "one_life.h"
#include "runtime/event_bus.h"
#include "svc_devos/rori_devos_reset.h"
#include "svc_rori_cloud/cloud_trust.h"
#include "svc_rori_cloud/https_client.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;
using testing::UnorderedElementsAre;
using TEXTS = std::vector<std::string>;
using FILES = std::vector<RORI_IMG_FILE_S>;

// Only the leading eight bytes are those of a real PNG. That is enough for the service to keep the
// body, whereas it refuses "<html>".
const std::string PNG = std::string("\x89PNG\r\n\x1a\n") + "pixels";
const std::string LAMP = "https://img.example/lamp.png";
const std::string DOOR = "https://img.example/door.png";
// The name must stay the same for the same URL, as it is how the service finds a stored image
// again and avoids a second request.
const std::string LAMP_FILE = "A7B444AA59E9A289117C840E1C084F4F.png";

// The defaults describe a success, so a test names only what goes wrong.
struct ANSWER_S {
    int ret = 0;
    int status = 200;
    std::string body = PNG;
};

// The service's thread has them while a request runs, else the test.
std::function<ANSWER_S()> web = [] { return ANSWER_S(); };
TEXTS asked;
std::string root;
FILES told;
// Raised after told is written, so a test that sees the higher count can read the files without a
// lock.
std::atomic<int> tellings = 0;

// The folder name is appended to root directly, so dir must end in a slash.
void start(const std::string& dir) {
    root = dir;
    ASSERT_EQ(rori_img_service_init(dir), 0);
    ASSERT_EQ(rori_img_service_register("icons",
                                        [](std::span<const RORI_IMG_FILE_S> files) {
                                            told.assign(files.begin(), files.end());
                                            ++tellings;
                                        }),
              0);
}

// The count is read before the request starts, or a quick answer could be missed and the wait
// would run out. It may only be called while the service is idle, since it clears asked.
FILES request(const TEXTS& urls) {
    asked.clear();
    const int before = tellings;
    EXPECT_EQ(rori_img_service_satrt(urls, "icons"), 0);
    EXPECT_TRUE(eventually([&] { return tellings > before; }));
    return told;
}

TEXTS on_disk() {
    TEXTS names;
    for (const auto& file : std::filesystem::directory_iterator(root + "icons"))
        names.push_back(file.path().filename());
    return names;
}

class Images : public testing::Test {
protected:
    void SetUp() override { start(dir_.path()); }
    TempDir dir_;
};

TEST_F(Images, AreFetchedOnceAndGoWhenNobodyWantsThem) {
    // The blank is skipped and the second LAMP adds nothing, so two files come back in the order
    // of their first mention.
    const FILES files = request({LAMP, " ", DOOR, LAMP});
    ASSERT_THAT(files, SizeIs(2));
    EXPECT_EQ(files[0], (RORI_IMG_FILE_S{LAMP, dir_ / ("icons/" + LAMP_FILE)}));
    EXPECT_EQ(file_text(files[1].path), PNG);

    // With the store set to fail, the same files must still be told: images already on disk cause
    // neither a request nor a write.
    store_fault_set(0, STORE_FAULT_E::fail);
    EXPECT_EQ(request({LAMP, DOOR}), files);
    EXPECT_THAT(asked, IsEmpty());
    EXPECT_EQ(store_fault_count(), 0);

    // The empty file counts as missing and is fetched again. The leftover and the unwanted DOOR
    // go, but ir_code lies outside the service's folder and must stay.
    put_file(dir_ / "ir_code", "not the service's");
    put_file(files[0].path + "_bak_new", PNG);
    put_file(files[0].path, "");
    EXPECT_THAT(request({LAMP}), ElementsAre(files[0]));
    EXPECT_THAT(on_disk(), ElementsAre(LAMP_FILE));
    EXPECT_EQ(file_text(files[0].path), PNG);
    EXPECT_NE(file_text(dir_ / "ir_code"), "");
}

TEST_F(Images, AreAskedForInTheWordsOfTheirServer) {
    request({LAMP});
    EXPECT_THAT(asked, ElementsAre(LAMP + "?imageMogr2/format/png/thumbnail/60x60"));

    EXPECT_EQ(rori_img_service_conf_img_size(-1, 5), -2);
    ASSERT_EQ(rori_img_service_conf_img_size(80, 40), 0);
    // LAMP is on disk and is not asked for again, even though the size changed. The second host is
    // the cloud's own and gets the "process" form. The third only begins like it, so it gets the
    // other form, joined by "&" because a query exists, and without "#top". Its "../../b" must not
    // lead out of the folder.
    request({LAMP, "https://cloud.example/a", "https://cloud.example.org/../../b?sign=1#top"});
    EXPECT_THAT(asked,
                ElementsAre("https://cloud.example/a?process=image/format,png/resize,h_40,w_80",
                            "https://cloud.example.org/../../b?sign=1"
                            "&imageMogr2/format/png/thumbnail/80x40"));
    EXPECT_THAT(on_disk(), SizeIs(3));
}

TEST_F(Images, ThatFailLeaveNothingAndAreTriedByTheNextRequest) {
    // A 404 or a broken transfer is tried five times. A whole answer that is no PNG, or the result
    // -2, ends the attempts at once.
    const struct {
        const char* what;
        ANSWER_S answer;
        size_t attempts;
    } cases[] = {
        {"no PNG", {0, 200, "<html>"}, 1},
        {"not there", {0, 404, PNG}, 5},
        {"cut", {-1, 200, PNG}, 5},
        {"not https", {-2}, 1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        web = [&] { return c.answer; };
        EXPECT_THAT(request({LAMP}), IsEmpty());
        EXPECT_THAT(asked, SizeIs(c.attempts));
        EXPECT_THAT(on_disk(), IsEmpty());
    }
    // https_get notes the URL before it calls web, so attempts one to four see sizes 1 to 4 and
    // fail, and the fifth, which is the last, succeeds.
    web = [] { return ANSWER_S{asked.size() < 5 ? -1 : 0}; };
    EXPECT_THAT(request({LAMP}), SizeIs(1));
}

TEST_F(Images, GoWithEachResetAndSoDoTheRequestsFromBeforeIt) {
    request({LAMP});
    reset_tell(GW_RESET_LOCAL_UNACTIVE);
    EXPECT_THAT(on_disk(), IsEmpty());

    std::promise<void> is_asked, may_answer;
    // Holds the first request open until the reset is done. It then replaces itself, because a
    // promise can be set only once.
    web = [&] {
        is_asked.set_value();
        may_answer.get_future().wait();
        web = [] { return ANSWER_S(); };
        return ANSWER_S();
    };
    // One request is under way and one is waiting when the reset comes. Neither may leave a file
    // or be told.
    for (int i = 0; i < 2; ++i) ASSERT_EQ(rori_img_service_satrt(TEXTS{LAMP, DOOR}, "icons"), 0);
    is_asked.get_future().wait();
    reset_tell(GW_RESET_CLOUD_FACTORY);
    may_answer.set_value();

    std::promise<void> is_idle;
    // This later request serves as a marker: once it is told, the earlier ones are over, and the
    // folder and the count can be checked.
    ASSERT_EQ(rori_img_service_register("other", [&](auto) { is_idle.set_value(); }), 0);
    ASSERT_EQ(rori_img_service_satrt(TEXTS{LAMP}, "other"), 0);
    is_idle.get_future().wait();
    EXPECT_THAT(on_disk(), IsEmpty());
    EXPECT_EQ(tellings, 1);
}

TEST(ImageService, KeepsToItsOwnFolders) {
    const TempDir dir;
    EXPECT_EQ(rori_img_service_init(std::string(76, 'r')), -2);
    EXPECT_EQ(rori_img_service_satrt(TEXTS{LAMP}, "icons"), 0);  // and nothing comes of it
    start(dir.path());
    for (const std::string& name : TEXTS{"", "..", "a/b", std::string(33, 'n')}) {
        EXPECT_EQ(rori_img_service_register(name, [](auto) {}), -2) << name;
        EXPECT_EQ(rori_img_service_satrt(TEXTS{LAMP}, name), -2) << name;
    }
    EXPECT_EQ(rori_img_service_satrt(TEXTS{"", " "}, "icons"), -2);

    // A folder that nobody registered is accepted with 0, but nothing is fetched or created for
    // it.
    ASSERT_EQ(rori_img_service_satrt(TEXTS{DOOR}, "stranger"), 0);
    request({LAMP});
    EXPECT_THAT(asked, SizeIs(1));
    EXPECT_FALSE(std::filesystem::exists(dir / "stranger"));
}

TEST(ImageService, HasWholeFilesAfterAPowerCut) {
    // After a cut the next request must give a whole file and leave no scraps. If the work had
    // finished, the file must already be there, so nothing is asked.
    const auto check = [](bool finished) {
        const FILES files = request({LAMP});
        ASSERT_THAT(files, SizeIs(1));
        EXPECT_EQ(file_text(files[0].path), PNG);
        EXPECT_THAT(on_disk(), UnorderedElementsAre(LAMP_FILE));
        EXPECT_TRUE(!finished || asked.empty());
    };
    // DOOR is stored first, so the work that is cut includes both writing LAMP and removing DOOR.
    cut_everywhere(
        start, [] { request({DOOR}); }, [] { request({LAMP}); }, check);
}

}  // namespace

int https_get(std::string_view url, int& status, std::string& body) {
    asked.emplace_back(url);
    // The copy keeps the running function alive while web is assigned anew from inside it.
    const auto answer_of = web;  // it may replace itself
    const ANSWER_S answer = answer_of();
    status = answer.status;
    body = answer.body;
    return answer.ret;
}

std::string cloud_setting(const char*, std::string_view) {
    // The image URLs name no port, so the service has to compare the host without ":8443".
    return "https://cloud.example:8443";
}
