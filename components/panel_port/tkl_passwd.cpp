#include "panel_port/tkl_passwd.h"

#include <crypt.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <memory>
#include <vector>

#include "panel_port/tkl_log_backend.h"
#include "runtime/bytes.h"
#include "runtime/uni_random.h"
#include "storage/store_file.h"

namespace {

constexpr char MODULE[] = "tkl_passwd";
constexpr std::string_view SALT_ALPHABET =
    "./0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";

struct SALT_FORM_S {
    const char* prefix;
    size_t length;
};
constexpr SALT_FORM_S SALT_FORMS[] = {{"", 2}, {"$1$", 8}, {"$5$", 16}, {"$6$", 16}};  // by type

bool may_change(const std::string& user) {
    if (getuid() == 0) return true;
    passwd entry = {};
    passwd* found = nullptr;
    char texts[4096];
    getpwuid_r(getuid(), &entry, texts, sizeof texts, &found);
    return found && user == found->pw_name;
}

// Empty when the system doesn't have that kind.
std::string hash_of(int type, const std::string& password) {
    std::string salt;
    (void)crypt_create_salt(type, salt);  // always 0
    const auto work = std::make_unique<crypt_data>();
    const char* hash = crypt_r(password.c_str(), salt.c_str(), work.get());
    return hash && hash[0] != '*' ? hash : "";
}

// In the text of the file, so that all else stays to the byte. False: no such user.
bool replace_hash(std::string& entries, const std::string& user, const std::string& hash) {
    if (user.empty() || user.find_first_of(":\n") != user.npos) return false;
    const size_t line = ('\n' + entries).find('\n' + user + ':');
    if (line == entries.npos) return false;
    const size_t begin = line + user.size() + 1;
    entries.replace(begin, entries.find_first_of(":\n", begin) - begin, hash);
    return true;
}

}  // namespace

int crypt_create_salt(int type, std::string& salt) {
    const SALT_FORM_S& form = SALT_FORMS[size_t(type) < std::size(SALT_FORMS) ? type : 0];
    salt = form.prefix;
    for (size_t i = 0; i < form.length; ++i)
        salt += SALT_ALPHABET[uni_random_range(SALT_ALPHABET.size())];
    return OPRT_OK;
}

int tkl_passwd_update_in(const std::string& shadow_path, int type, const std::string& user,
                         const std::string& password) {
    const StoreFile file(open(shadow_path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat info = {};
    std::vector<uint8_t> bytes;
    if (!file.is_open() || fstat(file.fd(), &info) != 0 || read_file(file, bytes) != OPRT_OK) {
        TKL_FAIL(MODULE, "%s open fail\n", shadow_path.c_str());
        return OPRT_COM_ERROR;
    }
    if (!may_change(user)) {
        TKL_FAIL(MODULE, "ilegal passwd update\n");
        return OPRT_COM_ERROR;
    }
    const std::string hash = hash_of(type, password);
    if (hash.empty()) {
        TKL_FAIL(MODULE, "crypt fail\n");
        return OPRT_COM_ERROR;
    }
    std::string entries(text_of(bytes));
    if (!replace_hash(entries, user, hash)) return OPRT_COM_ERROR;

    const FILE_RIGHTS_S rights = {info.st_mode & ALLPERMS, info.st_uid, info.st_gid};
    const int ret = replace_file(shadow_path, bytes_of(entries), rights);
    if (ret != OPRT_OK) TKL_FAIL(MODULE, "putspent fail\n");
    return ret;
}

int tkl_passwd_update(int type, const std::string& user, const std::string& password) {
    return tkl_passwd_update_in("/etc/shadow", type, user, password);
}
