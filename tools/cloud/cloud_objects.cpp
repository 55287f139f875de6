/*
 * Decides whether a request for a stored object carries a valid presigned signature (AWS Signature
 * Version 4, in the query), and maps object names to files. The check rebuilds the signed text
 * from the request, derives the key from the storage constants and compares the two signatures,
 * then the time. Reading an object uses the same file name as cloud_object_file() gives.
 */
#include "tools/cloud/cloud_objects.h"

#include <ctime>
#include <map>
#include <sstream>

#include "runtime/plat_clock.h"
#include "svc_rori_cloud/cloud_cipher.h"
#include "tools/cloud/cloud_state.h"

namespace {

constexpr int64_t SKEW_S = 900;  // that the signer's clock may be ahead

// Their values stay escaped.
std::map<std::string, std::string> parameters(std::string_view query) {
    // The map sorts by name, the order in which the signed text needs them.
    std::map<std::string, std::string> all;
    std::istringstream in{std::string(query)};
    for (std::string name, value; std::getline(in, name, '=') && std::getline(in, value, '&');)
        all[name] = value;
    return all;
}

// A signer 900 s ahead gives an age of -900 and is accepted; 901 s is refused.
bool is_in_time(const std::string& date, const std::string& expires, int64_t now_s) {
    tm utc{};
    if (!strptime(date.c_str(), "%Y%m%dT%H%M%SZ", &utc)) return false;
    const int64_t age_s = now_s - timegm(&utc);
    return age_s >= -SKEW_S && age_s * 1000 <= plat_peer_ms(atoi(expires.c_str()) * int64_t{1000});
}

}  // namespace

bool cloud_object_is_signed(std::string_view method, std::string_view target, std::string_view host,
                            int64_t now_s) {
    const size_t mark = target.find('?');
    if (mark == target.npos) return false;
    auto given = parameters(target.substr(mark + 1));
    // Taken out because the signature does not cover itself.
    const auto signature = given.extract("X-Amz-Signature");
    std::string query;
    for (const auto& [name, value] : given)
        query += (query.empty() ? "" : "&") + name + '=' + value;

    // Looking up a missing name adds an empty one to `given`, so `query` has to be complete before
    // this.
    const std::string date = given["X-Amz-Date"];
    std::string key = std::string("AWS4") + CLOUD_STORAGE_SECRET;
    std::string scope;
    std::string credential = CLOUD_STORAGE_ID;
    // Each step is keyed with the result of the one before, so the order is fixed.
    for (const std::string& step : {date.substr(0, 8), std::string(CLOUD_STORAGE_REGION),
                                    std::string("s3"), std::string("aws4_request")}) {
        key = cloud_hmac(key, step);
        scope += (scope.empty() ? "" : "/") + step;
        credential += "%2F" + step;
    }
    if (!signature || given["X-Amz-Credential"] != credential ||
        given["X-Amz-Security-Token"] != "a%2Bb")
        return false;

    // The empty line ends the list of headers, of which only "host" is signed.
    std::ostringstream request;
    request << method << '\n'
            << target.substr(0, mark) << '\n'
            << query << '\n'
            << "host:" << host << "\n\n"
            << given["X-Amz-SignedHeaders"] << "\nUNSIGNED-PAYLOAD";
    const std::string text = given["X-Amz-Algorithm"] + '\n' + date + '\n' + scope + '\n' +
                             cloud_hex(cloud_sha256(request.str()));
    return cloud_equal(signature.mapped(), cloud_hex(cloud_hmac(key, text))) &&
           is_in_time(date, given["X-Amz-Expires"], now_s);
}

// Hashing gives a name of fixed length without slashes, whatever the object is called.
std::string cloud_object_file(const std::string& dir, std::string_view object) {
    return dir + "/files/object-" + cloud_hex(cloud_sha256(object));
}

std::string StandInCloud::get_object(std::string_view object) const {
    return cloud_read_file(cloud_object_file(st_->dir, object));
}
