#include "zigbee_svc/reliable/rori_reliable_mcu.h"

#include <cstdio>
#include <mutex>
#include <numeric>

#include "rori_z3/firmware/firmware.h"
#include "rori_z3/models/identify.h"
#include "rori_z3/needs/mcu.h"
#include "runtime/bytes.h"
#include "runtime/log_call.h"
#include "runtime/plat_clock.h"
#include "runtime/tal_os.h"
#include "runtime/uni_text.h"
#include "subdev/subdev_api.h"
#include "svc_gw_base/rori_iot_api.h"
#include "tal_zigbee_host_slabs/join/descriptor.h"
#include "zigbee_svc/locks/rori_encrypt.h"
#include "zigbee_svc/reliable/image_file.h"

namespace {

constexpr uint8_t FIRMWARE_MCU = 9;
constexpr char UNKNOWN_VERSION[] = "4.0.0";
constexpr uint8_t LOCKS_TELL_SINCE = 88;  // 1.1.8
constexpr size_t PATH_MAX_CHARS = 128;
constexpr size_t FW_KEY_CHARS = 8;
constexpr size_t BLOCK_MAX_BYTES = 64;
constexpr uint32_t BLOCK_PAUSE_MS = 10;
constexpr uint32_t PERCENT_FIRST = 2, PERCENT_LAST = 97;
constexpr int64_t PROGRESS_MS = 4000;

struct UPDATE_S {
    std::string fw_key;  // filled up with NULs
    uint8_t up_ver = 0;
    std::vector<uint8_t> image = {};
    uint32_t told_percent = 0;
    int64_t told_ms = 0;
};

struct STATE_S {
    std::mutex mtx;
    std::optional<UPDATE_S> update;
};

// Never destroyed: threads may still use it while the process exits.
STATE_S& state() {
    static auto* st = new STATE_S;
    return *st;
}

// --- versions

std::optional<uint8_t> pack_version(std::string_view text) {
    unsigned major = 0, minor = 0, patch = 0;
    if (!uni_is_valid_version(text) ||
        std::sscanf(std::string(text).c_str(), "%u.%u.%u", &major, &minor, &patch) != 3 ||
        major > 3 || minor > 3 || patch > 15)
        return std::nullopt;
    return uint8_t(major << 6 | minor << 4 | patch);
}

void store_version(const DEV_IF_S& dev, const std::string& version, bool after_update) {
    const SUBDEV_ATTR_S parts[] = {{.tp = FIRMWARE_MCU, .ver = version, .md5 = {}}};
    LOG_CALL(rori_iot_gw_subdev_update_versions(dev.id, dev.sw_ver, parts, after_update));
}

void record_version(const DEV_IF_S& dev, uint8_t packed) {
    const std::string version = rori_z3_ver_text(packed);
    PR_DEBUG("Dev[%s] recv mcu version %s.", dev.id.c_str(), version.c_str());
    if (dev.parts().empty() || dev.attr[0].tp != FIRMWARE_MCU || dev.attr[0].ver == version) return;
    store_version(dev, version, false);
    PR_NOTICE("Dev[%s] mcu version is update to %s.", dev.id.c_str(), version.c_str());
}

// --- the update

bool is_being_updated(const DEV_IF_S& dev) {
    const Z3_UPDATE_S flags = rori_z3_update_get();
    return flags.isUg && flags.isMcuUg && flags.curUgId == dev.id;
}

int start_update(std::string_view dev_id, const FW_UG_S& fw, const std::string& path) {
    const DEV_IF_PTR dev = rori_iot_get_dev_if(dev_id);
    if (!dev || path.empty() || path.size() > PATH_MAX_CHARS) return OPRT_INVALID_PARM;
    if (!rori_z3_uddd_need_mcu_update(dev->uddd)) return OPRT_NOT_SUPPORTED;
    const std::optional<uint8_t> version = pack_version(fw.sw_ver);
    if (!version) return OPRT_INVALID_PARM;

    UPDATE_S update = {.fw_key = dev->fk.empty() ? dev->pk : dev->fk, .up_ver = *version};
    update.fw_key.resize(FW_KEY_CHARS);
    if (image_file_read(path, update.image) != 0 || update.image.size() != fw.file_size) {
        PR_ERR("mcu ota file check error.");
        return OPRT_COM_ERROR;
    }
    const uint32_t sum = std::accumulate(update.image.begin(), update.image.end(), uint32_t{0});
    PR_DEBUG("File: %s calc: %08x", path.c_str(), unsigned(sum));
    ByteWriter notice;
    notice.be16(0).text(update.fw_key).u8(update.up_ver).be32(fw.file_size).be32(sum);

    // All is ready before the notice, which may be answered during its pause.
    std::unique_lock lock(state().mtx);
    state().update = std::move(update);
    lock.unlock();
    rori_z3_mcu_ug_begin(dev->id);
    LOG_CALL(rori_iot_dev_upgd_progress_rept(PERCENT_FIRST, dev->id, FIRMWARE_MCU, 0));
    const int ret = gw_process_cmd(
        {.dev_id = dev->id, .cmd = RELIABLE_MCU_NOTICE, .data = notice.take(), .priority = true});
    if (ret != 0) PR_ERR("mcu ota notify send error.");
    return ret == 0 ? 0 : OPRT_COM_ERROR;
}

struct BLOCK_REQUEST_S {
    uint16_t seq;
    std::string_view fw_key;
    uint8_t version;
    uint32_t offset;
    uint8_t size;
};

struct BLOCK_S {
    std::vector<uint8_t> bytes;
    size_t image_size;
    std::optional<uint32_t> percent = {};  // set when the cloud is to hear of it
};

std::optional<BLOCK_S> take_block(const BLOCK_REQUEST_S& request) {
    const std::lock_guard lock(state().mtx);
    std::optional<UPDATE_S>& update = state().update;
    if (!update || request.fw_key != update->fw_key || request.version != update->up_ver ||
        request.size == 0 || request.size > BLOCK_MAX_BYTES ||
        request.offset > update->image.size())
        return std::nullopt;
    const auto rest = std::span(update->image).subspan(request.offset);
    const auto bytes = rest.first(std::min<size_t>(request.size, rest.size()));
    BLOCK_S block = {{bytes.begin(), bytes.end()}, update->image.size()};

    const uint32_t percent = std::clamp(uint32_t(uint64_t(request.offset) * 100 / block.image_size),
                                        PERCENT_FIRST, PERCENT_LAST);
    const int64_t now_ms = plat_now_ms();
    if (percent == update->told_percent && now_ms - update->told_ms <= PROGRESS_MS) return block;
    block.percent = update->told_percent = percent;
    update->told_ms = now_ms;
    return block;
}

void log_refusal(const DEV_IF_S& dev, const BLOCK_REQUEST_S& request) {
    const Z3_UPDATE_S flags = rori_z3_update_get();
    PR_ERR("Dev mcu %s ug error", dev.id.c_str());
    PR_DEBUG("g_tyz3Globals.curUgId = %s, g_tyz3Globals.isUg = %d, g_tyz3Globals.isMcuUg = %d",
             flags.curUgId.c_str(), flags.isUg, flags.isMcuUg);
    PR_DEBUG("req fw_key = %s, req vsrsion = %d, offset = %u, size = %d",
             uni_printable(request.fw_key).c_str(), request.version, unsigned(request.offset),
             request.size);
}

}  // namespace

int rori_reliable_mcu_ver_query(std::string_view dev_id) {
    if (dev_id.empty()) return OPRT_INVALID_PARM;
    return gw_process_cmd(
        {.dev_id = std::string(dev_id), .cmd = RELIABLE_MCU_QUERY, .data = {0, 0}, .max_send = 2});
}

int rori_reliable_mcu_ver_update(const DEV_IF_S& dev, std::span<const uint8_t> payload) {
    if (payload.size() <= RELIABLE_SEQ_BYTES) return OPRT_INVALID_PARM;
    record_version(dev, payload.back());
    return 0;
}

bool rori_reliable_mcu_ver_is_unknown(const DEV_IF_S& dev) {
    return !dev.parts().empty() && dev.attr[0].ver.starts_with(UNKNOWN_VERSION);
}

bool rori_reliable_mcu_need_ver_query(std::string_view sw_ver, uint32_t uddd) {
    return rori_z3_uddd_is_encrypt_lock(uddd) && rori_z3_uddd_subtype(uddd) == 0 &&
           pack_version(sw_ver) >= LOCKS_TELL_SINCE;
}

int rori_reliable_mcu_ug_start(std::string_view dev_id, const FW_UG_S& fw,
                               const std::string& path) {
    PR_NOTICE("Zigbee Dev Mcu Update.");
    const int ret = start_update(dev_id, fw, path);
    if (ret != 0) rori_reliable_mcu_ug_reset();
    return ret;
}

void rori_reliable_mcu_ug_reset() {
    std::unique_lock lock(state().mtx);
    state().update.reset();
    lock.unlock();
    rori_z3_mcu_ug_end();
}

int rori_reliable_mcu_ug_block_req(const DEV_IF_S& dev, std::span<const uint8_t> payload) {
    ByteReader in(payload);
    const BLOCK_REQUEST_S request = {in.be16(), in.text(FW_KEY_CHARS), in.u8(), in.be32(), in.u8()};
    if (!in.ok()) return OPRT_INVALID_PARM;
    if (const int ret = rori_iot_fresh_dev_hb(dev.id)) PR_ERR("rori_iot_fresh_dev_hb err:%d", ret);

    const std::optional<BLOCK_S> block = is_being_updated(dev) ? take_block(request) : std::nullopt;
    ByteWriter out;
    out.be16(request.seq).u8(!block);
    if (block) {
        out.text(request.fw_key).u8(request.version).be32(request.offset).bytes(block->bytes);
        rori_z3_mcu_ug_block_served();
        if (block->percent) {
            LOG_CALL(rori_iot_dev_upgd_progress_rept(*block->percent, dev.id, FIRMWARE_MCU, 0));
            PR_DEBUG("Dev mcu %s updating, %d/%d, percent: %d%%,", dev.id.c_str(),
                     int(request.offset), int(block->image_size), int(*block->percent));
        }
        tal_system_sleep(BLOCK_PAUSE_MS);
    } else {
        log_refusal(dev, request);
    }
    return gw_process_cmd({.dev_id = dev.id,
                           .cmd = RELIABLE_MCU_BLOCK,
                           .data = out.take(),
                           .priority = true,
                           .keep_seq = true});
}

int rori_reliable_mcu_ug_result(const DEV_IF_S& dev, std::span<const uint8_t> payload) {
    ByteReader in(payload);
    in.skip(RELIABLE_SEQ_BYTES);
    if (const uint8_t status = in.u8(); status != 0) {
        PR_ERR("mcu update fail, dev:%s, status:0x%x, waiting timeout.", dev.id.c_str(), status);
        (void)rori_reliable_mcu_ver_query(dev.id);  // it may be queued already
        return 0;
    }
    in.skip(FW_KEY_CHARS);
    const uint8_t version = in.u8();
    if (!in.ok()) return OPRT_INVALID_PARM;
    if (!is_being_updated(dev)) {
        record_version(dev, version);
        return 0;
    }
    store_version(dev, rori_z3_ver_text(version), true);
    PR_NOTICE("mcu update end %s", dev.id.c_str());
    rori_reliable_mcu_ug_reset();
    return 0;
}
