// A process that is killed loses no cached page, so the power-cut tests can't
// see a missing fsync. This one watches the calls themselves.
#include "storage/store_file.h"

#include <dlfcn.h>
#include <gmock/gmock.h>

#include "runtime/bytes.h"
#include "tests/temp_dir.h"

namespace {

std::vector<std::string> calls;

template <class Function>
Function* real(const char* name) {
    return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

extern "C" int fsync(int fd) {
    const bool is_folder = std::filesystem::is_directory("/proc/self/fd/" + std::to_string(fd));
    calls.emplace_back(is_folder ? "sync folder" : "sync file");
    return real<int(int)>("fsync")(fd);
}

extern "C" int rename(const char* from, const char* to) noexcept {
    calls.emplace_back("rename");
    return real<int(const char*, const char*)>("rename")(from, to);
}

TEST(StoreFile, ANewFileIsOnDiskBeforeItGetsItsName) {
    const TempDir dir;
    ASSERT_EQ(replace_file(dir / "file", bytes_of("text")), 0);
    EXPECT_THAT(calls, testing::ElementsAre("sync file", "rename", "sync folder"));
}
