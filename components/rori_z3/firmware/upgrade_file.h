// The file into which a firmware image is downloaded.
//
// Until it is whole and good it lies under its name plus ".part", so whoever finds
// the name itself finds a checked image. One thread at a time for each handle.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "storage/store_file.h"

constexpr int UPGRADE_WRITE_FAILED = -29;

struct GW_UG_FILE_S {
    std::string path;  // that it will have
    uint32_t size_bytes = 0;
    uint32_t written_bytes = 0;
    StoreFile part = {};
};
using GW_UG_FILE_PTR = std::unique_ptr<GW_UG_FILE_S>;

// Makes the folder if need be, and replaces what an earlier download left. -1: it can't.
int create_upgrade_file(const std::string& folder, const std::string& name, uint32_t size_bytes,
                        GW_UG_FILE_PTR& handle);

// Each block must follow the one before, and stay within the size.
int write_upgrade_file(uint32_t offset, std::span<const uint8_t> data, GW_UG_FILE_S& file);

// Gives the file its name, or removes it when `failed`. It is also removed, with
// UPGRADE_WRITE_FAILED, when bytes are missing. -6: released before.
int release_upgrade_file(GW_UG_FILE_PTR& handle, bool failed);
