/*
 * Replaces the co-processor's firmware through its standalone bootloader. ncpBootloadLaunch does
 * one whole update: it checks the OTA file, stores it as a pair, launches the bootloader, uploads
 * by XMODEM and drops the pair once the co-processor has rebooted. The forced updates choose a
 * stored pair and pass it through force, which sets the ugcoo marker, notes the try and asks for
 * the gateway's reboot. A pair that is left behind records unfinished work, so the order in which
 * its two files are written and removed matters.
 */
#include "tal_zigbee_host_slabs/ncp/ncp_update.h"

#include <algorithm>
#include <utility>

#include "platform/zigbee/ezsp_commands.h"
#include "runtime/bytes.h"
#include "runtime/tal_file.h"
#include "runtime/tal_log.h"
#include "runtime/tal_os.h"
#include "storage/store_file.h"
#include "tal_zigbee_host_slabs/files/host_storage.h"
#include "tal_zigbee_host_slabs/host_cbs.h"
#include "tal_zigbee_host_slabs/ncp/ezsp_link.h"
#include "tal_zigbee_host_slabs/ncp/ncp_start.h"
#include "tal_zigbee_host_slabs/ncp/xmodem.h"

namespace {

constexpr uint8_t BOOTLOADER_NORMAL_MODE = 1;
constexpr uint32_t SETTLE_MS = 1000;
constexpr size_t PROGRESS_STEPS = 10;

bool forced_while_connected = false;

struct PAIR_S {
    const std::string &image, &marker;

    bool present() const { return uni_fs_is_exist(image) && uni_fs_is_exist(marker); }

    // A marker never stands for an image that is not whole. Failures are logged below.
    int write(ZB_BYTES bytes) const {
        int ret = uni_fs_mkdir_all(tal_zg_host_storage_get().backup_dir);
        if (ret == 0) ret = replace_file(image, bytes);
        return ret != 0 ? ret : replace_file(marker, bytes_of("1\n"));
    }
    // The reverse of write: an image without its marker does not count, so a power cut in between
    // leaves no pair. If the marker can't be removed, the image stays with it.
    void remove() const {
        if (remove_file(marker) == 0) (void)remove_file(image);
    }
};

PAIR_S backup_pair() {
    return {tal_zg_host_storage_get().backup_image, tal_zg_host_storage_get().backup_marker};
}

PAIR_S package_pair() {
    return {tal_zg_host_storage_get().package_image, tal_zg_host_storage_get().package_marker};
}

std::string upgrade_marker() {
    return tal_zg_host_storage_get().tmp_dir + "ugcoo";
}

// Downloads expect the folder, and the start is where it is made.
void look_at_folders() {
    const TAL_ZG_HOST_STORAGE_S& paths = tal_zg_host_storage_get();
    PR_DEBUG("NcpUpgrade_backup65_ota_file:%s.\n", paths.package_image.c_str());
    PR_DEBUG("NcpUpgrade_backup_ota_file:%s.\n", paths.backup_image.c_str());
    PR_DEBUG("check ota dir: %s", paths.ota_dir.c_str());
    if (uni_fs_is_exist(paths.ota_dir)) return;
    PR_NOTICE("%s dir does not exist, now create it.", paths.ota_dir.c_str());
    (void)uni_fs_mkdir_all(paths.ota_dir);  // logged; flashing a pair does not need it
}

// An element of size 0 counts as missing, so an upload has at least one byte. The pointer leads
// into image.elements and holds only while the image lives.
const ZB_OTA_ELEMENT_S* find_firmware(const ZB_OTA_FILE_S& image, uint16_t tag) {
    const auto element = std::ranges::find(image.elements, tag, &ZB_OTA_ELEMENT_S::tag);
    if (element != image.elements.end() && element->size > 0) return &*element;
    PR_ERR("Failed to get offset and size for tag 0x%2X inside OTA file.", tag);
    return nullptr;
}

// False when the co-processor is surely not in its bootloader.
bool launch(bool update_has_begun) {
    PR_NOTICE("Launching standalone bootloader...");
    const bool was_connected = ezspConnected();
    const EmberStatus status = ezspLaunchStandaloneBootloader(BOOTLOADER_NORMAL_MODE);
    if (status == ZB_OK) return true;
    PR_ERR("Launch failed: 0x%X", status);
    // A link that drops during the launch may mean that the launch worked and its answer was lost.
    // When an update has begun already, a failure does not count, since a co-processor in its
    // bootloader can't answer.
    const bool answer_lost = was_connected && !ezspConnected();
    return update_has_begun || answer_lost;
}

bool flash(const ZB_OTA_FILE_S& image, uint16_t tag) {
    // The bootloader talks over the same serial port, so the EZSP link must let go of it. The
    // reset is requested before anything can fail, so each way out leads to a new start.
    ezspClose();
    host_ncp_ready_set(false);
    ncpResetRequest();
    PR_NOTICE("Starting bootloader communications.");
    if (!ncpBootloaderCommsStart()) {
        PR_ERR("Failed to start bootloading communications.");
        return false;
    }
    const bool transferred = ncpBootloadTransferEbl(image, tag);
    // The reboot stands first in the condition, so that a failed transfer does not skip it.
    return ncpBootloaderReboot() && transferred;  // the old firmware may still be there to run
}

bool may_force() {
    return !ezspConnected() || !forced_while_connected;
}

NCP_UPDATE_E force(const PAIR_S& pair) {
    // Noted now because the flashing closes the link, and a link that was up before and is down
    // after marks the one try as used.
    const bool connected = ezspConnected();
    ncpUpgradeMarkerCreate();
    tal_system_sleep(SETTLE_MS);
    const int done = ncpBootloadLaunch(pair.image);
    PR_NOTICE("coo update over ret:%d.", done);
    ncpUpgradeMarkerRemove();
    if (connected && !ezspConnected()) forced_while_connected = true;
    if (!done) return NCP_UPDATE_E::failed;
    tal_zg_host_reboot();
    return NCP_UPDATE_E::done;
}

}  // namespace

int ncpBootloadLaunch(const std::string& source, uint16_t tag) {
    // A source other than the packaged image goes with the backup pair. from_pair means that the
    // source is itself the stored image and needs no copy.
    const PAIR_S pair = source == package_pair().image ? package_pair() : backup_pair();
    const bool from_pair = source == pair.image;
    const std::optional<ZB_OTA_FILE_S> image = zb_ota_open(source);
    if (!image || !find_firmware(*image, tag)) {
        // A stored image that can't be used is dropped, or later starts would find it again.
        if (from_pair) pair.remove();
        return 0;
    }

    // Must be asked before the write: the new pair would otherwise pass for an update already
    // begun, and a refused launch would go on to flash.
    const bool older_pair = backup_pair().present() || package_pair().present();
    if (!from_pair && pair.write(image->bytes) != 0) {
        PR_ERR("the image can't be saved in %s", pair.image.c_str());
        // An earlier pair is not removed, as a co-processor without firmware may still need it.
        if (!older_pair) pair.remove();
        return 0;
    }
    if (!launch(older_pair)) {
        pair.remove();
        return 0;
    }
    // On failure the pair stays on the disk, where a later start can find it.
    if (!flash(*image, tag)) return 0;
    pair.remove();
    (void)remove_file(tal_zg_host_storage_get().ncp_image);  // the next download replaces it
    return 1;
}

bool ncpBootloadTransferEbl(const ZB_OTA_FILE_S& image, uint16_t tag) {
    PR_NOTICE("Transferring EBL file to NCP...");
    const ZB_OTA_ELEMENT_S* firmware = find_firmware(image, tag);
    if (!firmware) return false;
    PR_DEBUG("EBL data start: 0x%4X, end: 0x%4X, size: %d bytes", firmware->offset,
             firmware->offset + firmware->size, firmware->size);

    xmodemStateInit();
    // About a tenth at a time, for the progress log: 200005 bytes go as ten pieces of 20000 and
    // one of 5. The reader has advanced before the send, so in.left() is 0 for the final piece
    // alone.
    const size_t step = std::max(XMODEM_BLOCK, firmware->size / PROGRESS_STEPS);
    ByteReader in(std::span(image.bytes).subspan(firmware->offset, firmware->size));
    while (in.left() > 0) {
        const ZB_BYTES bytes = in.bytes(std::min(step, in.left()));
        if (!xmodemSendData(bytes, in.left() == 0)) {
            PR_ERR("Failed to send data to NCP.");
            return false;
        }
        PR_INFO("%zu of %u bytes are left", in.left(), firmware->size);
    }
    PR_NOTICE("Transfer completed successfully");
    return true;
}

bool ncpBackupUpdatePending() {
    look_at_folders();
    if (!backup_pair().present() && !package_pair().present()) return false;
    PR_NOTICE("have backup upgrade.");
    return true;
}

bool ncpPackagePresent() {
    return package_pair().present();
}

void ncpPackageRemove() {
    package_pair().remove();
}

NCP_UPDATE_E ncpBackupForceUpdate() {
    look_at_folders();
    NCP_UPDATE_E result = NCP_UPDATE_E::none;
    // The backup goes first, as it belongs to an update that has begun. While the link is up, the
    // packaged image is left to ncpPostStartVersionCheck, which compares versions.
    if (backup_pair().present() && may_force()) {
        PR_NOTICE("need force update coo .");
        result = force(backup_pair());
    } else if (!ezspConnected()) {
        result = ncpBackup65ForceUpdate();
    }
    ncpUpgradeMarkerRemove();  // also one that a killed update has left
    return result;
}

NCP_UPDATE_E ncpBackup65ForceUpdate(uint8_t protocol) {
    if (!package_pair().present() || !may_force()) return NCP_UPDATE_E::none;
    PR_NOTICE("backup65 need force update coo .");
    // The launch command has to go out in the protocol that the old firmware speaks, and EZSP
    // wants the version command before others.
    if (protocol != ZB_EZSP_VERSION) {
        ZB_VERSION_S version;
        zb_ezsp_speak(protocol);
        (void)ezspVersion(protocol, version);  // the launch shows whether it has worked
        PR_NOTICE("NCP EZSP protocol version of 0x%x , Host version 0x%x.", version.protocol,
                  ZB_EZSP_VERSION);
    }
    return force(package_pair());
}

// Both are logged when they fail, and the update does not depend on them.
void ncpUpgradeMarkerCreate() {
    if (!uni_fs_is_exist(upgrade_marker())) (void)replace_file(upgrade_marker(), {});
}

void ncpUpgradeMarkerRemove() {
    if (uni_fs_is_exist(upgrade_marker())) (void)remove_file(upgrade_marker());
}
