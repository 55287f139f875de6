// A new password for a user of the system.
//
// Root may change anybody's, others their own. A power cut leaves the old file or
// the new one; all other entries, its mode and its owner stay. One call at a time.
#pragma once

#include <string>

enum TKL_PASSWD_TYPE_E {
    TKL_PASSWD_DES = 0,  // and every other number
    TKL_PASSWD_MD5 = 1,
    TKL_PASSWD_SHA256 = 2,
    TKL_PASSWD_SHA512 = 3,
};

// 0, or -1 with the file as it was, also for an unknown user.
int tkl_passwd_update(int type, const std::string& user, const std::string& password);
int tkl_passwd_update_in(const std::string& shadow_path, int type, const std::string& user,
                         const std::string& password);

int crypt_create_salt(int type, std::string& salt);
