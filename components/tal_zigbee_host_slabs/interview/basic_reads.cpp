/*
 * Fills the Basic fields of a join-table entry and decides when they are complete. A read sends
 * requests for attribute ids; the answers set bits in attrFlags, and these bits tell which ids are
 * still missing and when the step is over. Once the five required bits are set, a maker's name
 * accepted by rori_z3_is_rori_manu_name completes the step at once, while another name leads to
 * one more read, of 0xFFC0. Completion announces the device if its names identify it, and starts
 * the endpoint discovery in either case.
 */
#include "tal_zigbee_host_slabs/interview/basic_reads.h"

#include "runtime/bytes.h"
#include "runtime/uni_text.h"
#include "tal_zigbee_host_slabs/host_channel.h"
#include "tal_zigbee_host_slabs/interview/join_step.h"
#include "tal_zigbee_host_slabs/join/identify.h"
#include "tal_zigbee_host_slabs/join/models.h"
#include "tal_zigbee_host_slabs/loop/host_incoming.h"
#include "tal_zigbee_host_slabs/loop/host_join_reports.h"
#include "tal_zigbee_host_slabs/loop/host_send.h"
#include "tal_zigbee_host_slabs/ops/host_api.h"
#include "tal_zigbee_host_slabs/zcl_attribute.h"

namespace {

constexpr uint16_t BASIC = 0x0000;
constexpr uint16_t ATTR_RORI_NAME = 0xFFC0;
constexpr uint16_t ATTR_HEARTBEAT_TIME = 0xFFCF;
constexpr uint16_t ATTR_MCU_VERSION = 0xFFE6;

struct ATTRIBUTE_S {
    uint16_t id;
    uint8_t flag;
    const char* name;
    // A row sets either number or text and leaves the other null. take_record tests text first and
    // otherwise writes through number, so a row with neither would write through a null member
    // pointer.
    uint8_t TY_Z3_DEV_IF_S::*number;
    std::string TY_Z3_DEV_IF_S::*text;
};

// In the order of asking.
constexpr ATTRIBUTE_S ATTRIBUTES[] = {
    {0x0004, Z3_ATTR_MANU_NAME, "manuName", nullptr, &TY_Z3_DEV_IF_S::manuName},
    {0x0000, Z3_ATTR_ZCL_VERSION, "zclver", &TY_Z3_DEV_IF_S::zclver, nullptr},
    {0x0001, Z3_ATTR_APP_VERSION, "appVer", &TY_Z3_DEV_IF_S::appVer, nullptr},
    {0x0005, Z3_ATTR_MODEL_ID, "modeId", nullptr, &TY_Z3_DEV_IF_S::modeId},
    {0x0007, Z3_ATTR_POWER_SOURCE, "power_source", &TY_Z3_DEV_IF_S::power_source, nullptr},
    {0xFFFE, Z3_ATTR_RESET_FACTORY, "report_status", &TY_Z3_DEV_IF_S::resetFactoryFlag, nullptr},
};

// Leaves out Z3_ATTR_RESET_FACTORY: a device that refuses or ignores 0xFFFE still completes the
// step.
constexpr uint8_t REQUIRED_FLAGS = Z3_ATTR_MANU_NAME | Z3_ATTR_ZCL_VERSION | Z3_ATTR_APP_VERSION |
                                   Z3_ATTR_MODEL_ID | Z3_ATTR_POWER_SOURCE;

// The slot index is shared by the cluster lists and ucEnd. Without a slot that lists Basic, the
// request goes to Z3_ANY_ENDPOINT.
uint8_t basic_endpoint(const TY_Z3_DEV_IF_S& dev) {
    const auto slot = z3_dev_if_find_cluster(dev, BASIC);
    return slot ? dev.ucEnd[*slot] : Z3_ANY_ENDPOINT;
}

int read_basic(const TY_Z3_TABLE_TEMP_S& entry, std::span<const uint16_t> ids) {
    const TY_Z3_DEV_IF_S& dev = entry.dev_if;
    return rori_gw_host_zcl_read_attr_send(entry.eui64, basic_endpoint(dev), dev.nodeId, BASIC,
                                           ids);
}

// Some devices fill their names up with NULs.
std::string_view text_value(const ZCL_ATTR_S& record) {
    // In ZCL 0x41 to 0x44 are the string types and 0x48 is an array. A value of another type gives
    // an empty text, so its bytes don't end up in a name.
    const bool is_string = (record.type >= 0x41 && record.type <= 0x44) || record.type == 0x48;
    return is_string ? ByteReader(record.value).padded_text(record.value.size()) : "";
}

// The maker's name has one '_' behind its prefix; the next one comes before the model.
void take_rori_name(TY_Z3_DEV_IF_S& dev, std::string_view value) {
    if (!rori_z3_is_rori_manu_name(value)) return;
    // If the prefix is "_TZ", the value "_TZ3000_abcd_TS0001" is searched from position 3: the
    // first '_' is at 7, the next at 12. The maker becomes "_TZ3000_abcd" and the model "TS0001".
    size_t split = value.find('_', rori_z3_rori_manu_prefix(value).size());
    // Without this test npos + 1 would wrap to 0, and the search would start again at the front of
    // the value.
    if (split != value.npos) split = value.find('_', split + 1);
    if (split == value.npos) {
        PR_ERR("roriManuName = %s format error!", uni_printable(value).c_str());
        return;
    }
    dev.manuName = value.substr(0, std::min(split, Z3_MAX_NAME));
    dev.modeId = value.substr(split + 1, Z3_MAX_NAME);
    PR_DEBUG("roriManuName = %s.", uni_printable(dev.manuName).c_str());
    PR_DEBUG("roriModeId = %s.", uni_printable(dev.modeId).c_str());
}

void take_record(TY_Z3_DEV_IF_S& dev, const ZCL_ATTR_S& record) {
    // Handled before the table lookup, because 0xFFC0 has no row there. Its bit is set for a
    // refusal and for a malformed name too: the step waits for an answer, not for a name, and the
    // names read earlier then stay as they are.
    if (record.id == ATTR_RORI_NAME) {
        dev.attrFlags |= Z3_ATTR_RORI_NAME;
        if (record.status == 0)
            take_rori_name(dev, text_value(record));
        else
            PR_DEBUG("Cannot support Basic attributes:0xFFC0. nodeId: 0x%x.", dev.nodeId);
        return;
    }
    // No bit is set here, so the attribute still counts as missing and is asked for again, from
    // now on in a request of its own.
    if (record.status == ZCL_NO_ROOM) {
        dev.readOneByOne = true;
        return;
    }
    const auto* row = std::ranges::find(ATTRIBUTES, record.id, &ATTRIBUTE_S::id);
    if (row == std::end(ATTRIBUTES)) {
        PR_DEBUG("Waring: don't support attributer id : 0x%04x.", record.id);
        return;
    }
    // A refusal is an answer too. The other flag says that the device can do something.
    if (record.status == 0 || row->flag & REQUIRED_FLAGS) dev.attrFlags |= row->flag;
    // A refused attribute leaves its field as it was, although its required bit may just have been
    // set. A device that refuses 0x0007 can therefore complete with power_source unchanged.
    if (record.status != 0) return;
    if (row->text) {
        dev.*row->text = text_value(record).substr(0, Z3_MAX_NAME);
        PR_DEBUG("%s = %s.", row->name, uni_printable(dev.*row->text).c_str());
    } else {
        dev.*row->number = ByteReader(record.value).u8();
        PR_DEBUG("%s = 0x%x.", row->name, dev.*row->number);
    }
}

void complete_basic(TY_Z3_TABLE_TEMP_S& entry) {
    TY_Z3_DEV_IF_S& dev = entry.dev_if;
    dev.basicDone = true;
    join_step_begin(dev);

    // A device that isn't identified here goes on without an announcement; its discovery starts
    // all the same.
    if (dev_z3_table_identify(dev)) {
        dev.sw_ver = rori_gw_host_app_version_text(dev.uddd, dev.appVer);
        PR_DEBUG("uddd:0x%04x, sw_ver:%s, pid:%s.", dev.uddd, dev.sw_ver.c_str(),
                 uni_printable(dev.pid).c_str());
        // Stored first: after a power cut the cloud must not hold a device that we have forgotten.
        // A full table has been logged, and a failed announcement is repeated by the tick.
        (void)tal_zigbee_host_device_table_force_update(0, dev.nodeId, dev.nodeEuiStr);
        (void)rori_gw_host_send_dev_bind(entry, true);
    }
    // Set before the discovery is started, because dev_active_ep_rsp_handle ignores endpoints in
    // any other status.
    dev.dev_status = Z3_DEV_WAIT_ENDPOINTS;
    // If this fails, the tick finds no discovery running and drops the entry.
    (void)tal_zigbee_host_dev_join_standard_procedure(0, dev.nodeId, dev.nodeEuiStr);
}

void report_sign_of_life(const TY_APS_FRAME_S& frame) {
    constexpr uint8_t CMD = ZCL_READ_ATTRIBUTES_RESPONSE;
    uint8_t version = 0;
    uint8_t power_on = 0;
    const bool has_version = rori_gw_host_app_version_get(version, frame.data, CMD, power_on) == 0;
    // The MCU version travels as a message of its own, ahead of the online refresh. The refresh
    // goes out even if the answer holds neither version; has_version then tells that the number
    // means nothing.
    if (const auto mcu = zcl_attribute_number(frame.data, ATTR_MCU_VERSION, 1, CMD))
        rori_msg_send_now(
            host_msg(FROM_HOST_E::mcu_version, Z3_MCU_VERSION_S{frame.eui64, uint8_t(*mcu)}));
    rori_z3_DevOnlineFresh(frame.eui64, has_version, version, false, 0, false, frame.lastHopLqi);
}

}  // namespace

void z3_telink_ReadBasicInfo(TY_Z3_TABLE_TEMP_S& entry, bool restart) {
    TY_Z3_DEV_IF_S& dev = entry.dev_if;
    PR_DEBUG("read basic info: nodeId[0x%04x] Endpoint[0x%x].", dev.nodeId, basic_endpoint(dev));

    std::vector<uint16_t> ids;
    // The first question asks for the whole table in one request. With readOneByOne set, only ids
    // whose bit is missing go out, one request each: with two bits missing, two requests. A
    // refused 0xFFFE has no bit, so it is asked for again with each repeat.
    for (const ATTRIBUTE_S& attribute : ATTRIBUTES)
        if (!dev.readOneByOne || !(dev.attrFlags & attribute.flag)) ids.push_back(attribute.id);
    // Can't be 0, which would keep the loop below from advancing: without readOneByOne, ids holds
    // all rows of the table.
    const size_t at_once = dev.readOneByOne ? 1 : ids.size();
    for (size_t i = 0; i < ids.size(); i += at_once)
        if (const int status = read_basic(entry, std::span(ids).subspan(i, at_once)))
            PR_ERR(" Error: globa read basic error,ERRstatus = 0x%x.", status);

    // Only the first question moves the status and stamps the time; for repeats, repeat_read does
    // the stamping. The status moves on even if sending failed, and so the tick repeats the read.
    if (dev.dev_status == Z3_DEV_NEW) {
        dev.dev_status = Z3_DEV_READ_BASIC;
        dev.stepTime = join_now_s();
    }
    if (restart) dev.retryCnt = 0;
}

void read_dev_basic_ffc0(TY_Z3_TABLE_TEMP_S& entry, bool restart) {
    TY_Z3_DEV_IF_S& dev = entry.dev_if;
    PR_DEBUG("read basic attributes:0xFFC0 nodeId[0x%04x] Endpoint[0x%x].", dev.nodeId,
             basic_endpoint(dev));
    if (const int status = read_basic(entry, {&ATTR_RORI_NAME, 1}))
        PR_ERR(" Error: globa read basicExtra error,ERRstatus = 0x%x.", status);
    dev.stepTime = join_now_s();
    if (restart) dev.retryCnt = 0;
}

int dev_basic_attr_rsp_handle(const TY_APS_FRAME_S& frame) {
    TY_Z3_TABLE_TEMP_S* entry = get_dev_z3_table(zb_eui64_text(frame.eui64));
    if (!entry) {
        report_sign_of_life(frame);
        return OPRT_COM_ERROR;
    }
    TY_Z3_DEV_IF_S& dev = entry->dev_if;
    // In this status the interview's questions are over, so an answer counts as a sign of life
    // although the entry still exists.
    if (dev.dev_status == Z3_DEV_CONFIGURE)
        rori_z3_DevOnlineFresh(frame.eui64, false, 0, false, 0, false, frame.lastHopLqi);
    PR_DEBUG("dev:%s current dev type = 0x%x.", dev.nodeEuiStr.c_str(), dev.dev_status);
    // Late answers stop here, so they can't change names that were already used to identify the
    // device.
    if (dev.dev_status != Z3_DEV_READ_BASIC && dev.dev_status != Z3_DEV_READ_FFC0) return OPRT_OK;

    const ZCL_RECORDS_S answer = zcl_attribute_records(frame.data, ZCL_READ_ATTRIBUTES_RESPONSE);
    for (const ZCL_ATTR_S& record : answer.records) take_record(dev, record);
    // Some devices answer only the first attributes of a request.
    if ((dev.attrFlags & REQUIRED_FLAGS) != REQUIRED_FLAGS) dev.readOneByOne = true;

    // Only an answer that holds 0xFFC0 ends this step. A late answer with other attributes is
    // taken into the entry, but the wait goes on.
    if (dev.dev_status == Z3_DEV_READ_FFC0) {
        if (dev.attrFlags & Z3_ATTR_RORI_NAME) complete_basic(*entry);
    } else if ((dev.attrFlags & REQUIRED_FLAGS) == REQUIRED_FLAGS) {
        if (rori_z3_is_rori_manu_name(dev.manuName)) {
            complete_basic(*entry);
        } else {
            // The status changes before the question goes out, so that its answer is judged as the
            // one to 0xFFC0. The new question starts with its full number of repeats.
            dev.dev_status = Z3_DEV_READ_FFC0;
            read_dev_basic_ffc0(*entry, true);
        }
    }
    return OPRT_OK;
}

void dev_basic_time_attr_handle(const TY_APS_FRAME_S& frame) {
    // Two bytes are the room offered for the value. The vector is cut to the reported size
    // afterwards, so the message carries no padding.
    Z3_HEARTBEAT_TIME_S time{frame.eui64, std::vector<uint8_t>(2)};
    size_t size = 0;
    if (rori_z3_GetAttributerVal(frame.data, ATTR_HEARTBEAT_TIME, time.value, size,
                                 ZCL_READ_ATTRIBUTES_RESPONSE) != 0)
        return;
    time.value.resize(size);
    PR_DEBUG("time:%d,time_len:%d.", int(ByteReader(time.value).le(size)), int(size));
    rori_msg_send_now(host_msg(FROM_HOST_E::heartbeat_time, time));
}
