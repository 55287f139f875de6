// Private to the stand-in cloud: its object storage, one bucket under "/home/".
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

constexpr char CLOUD_BUCKET[] = "home";
constexpr char CLOUD_STORAGE_REGION[] = "here";
constexpr char CLOUD_STORAGE_ID[] = "id";
constexpr char CLOUD_STORAGE_SECRET[] = "secret";
constexpr char CLOUD_STORAGE_TOKEN[] = "a+b";

// Whether `target`, the path and query as they came, is signed with those and has not expired.
bool cloud_object_is_signed(std::string_view method, std::string_view target, std::string_view host,
                            int64_t now_s);

std::string cloud_object_file(const std::string& dir, std::string_view object);  // where it lies
