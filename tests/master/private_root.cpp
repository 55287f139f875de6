// The main function of tests that use the gateway's own paths and network: they
// run in a root and a network made for them, with bubblewrap, as `./run` does
// it. No rights are needed, the machine's own files and interfaces stay as they
// are, and nothing that a test starts or writes outlives it.
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

namespace {

constexpr char INSIDE[] = "RORI_PRIVATE_ROOT";

constexpr const char* BWRAP[] = {"bwrap",
                                 "--unshare-user",
                                 "--unshare-net",
                                 "--unshare-pid",
                                 "--uid",
                                 "0",
                                 "--gid",
                                 "0",
                                 "--cap-add",
                                 "CAP_NET_ADMIN",
                                 "--die-with-parent",  //
                                 "--ro-bind",
                                 "/usr",
                                 "/usr",
                                 "--ro-bind",
                                 "/etc",
                                 "/etc",
                                 "--symlink",
                                 "usr/bin",
                                 "/bin",
                                 "--symlink",
                                 "usr/sbin",
                                 "/sbin",
                                 "--symlink",
                                 "usr/lib",
                                 "/lib",
                                 "--symlink",
                                 "usr/lib64",
                                 "/lib64",
                                 "--proc",
                                 "/proc",
                                 "--dev",
                                 "/dev",
                                 "--tmpfs",
                                 "/tmp",
                                 "--dir",
                                 "/appconfigs",
                                 "--dir",
                                 "/customer/nbx",
                                 "--setenv",
                                 INSIDE,
                                 "1",
                                 "--ro-bind",
                                 PROGRAMS,
                                 PROGRAMS};

// Returns only when it can't.
void enter(std::vector<std::string> args) {
    args[0] = std::filesystem::read_symlink("/proc/self/exe");
    args.insert(args.begin(), std::begin(BWRAP), std::end(BWRAP));
    std::vector<char*> argv;
    for (std::string& arg : args) argv.push_back(arg.data());
    argv.push_back(nullptr);
    execvp(argv[0], argv.data());
    std::perror("bwrap");
}

}  // namespace

int main(int argc, char** argv) {
    const std::vector<std::string> args(argv, argv + argc);
    testing::InitGoogleTest(&argc, argv);
    if (!std::getenv(INSIDE) && !testing::GTEST_FLAG(list_tests)) {
        enter(args);
        return 1;
    }
    return RUN_ALL_TESTS();
}
