#include "rori_z3/encoders/button_binding.h"

#include "runtime/bytes.h"
#include "subdev/subdev_core.h"

namespace encoder {

int binding_read(std::span<const uint8_t> data, BINDING_S& out) {
    ByteReader in(data);
    const uint32_t button = in.be32();
    const uint32_t group = in.be32();
    const uint32_t scene = in.be32();
    if (!in.ok()) {
        PR_ERR("raw len is %d", int(data.size()));
        return OPRT_INVALID_PARM;
    }
    const std::string_view name = in.padded_text(in.left());
    const std::vector<uint8_t> shown = ByteWriter().padded_text(name, 5).take();
    PR_DEBUG("bind grp id:%d.", group);
    PR_DEBUG("bind sce id:%d.", scene);
    PR_DEBUG("bind sce btn:%d.", button);
    PR_DEBUG("sce name length:%zu", name.size());
    PR_DEBUG("sce name :0x%x 0x%x 0x%x 0x%x 0x%x ", shown[0], shown[1], shown[2], shown[3],
             shown[4]);

    if (!fits(button, UINT16) || !fits(group, UINT16) || !fits(scene, UINT8)) return OPRT_COM_ERROR;
    out = {uint16_t(button), uint16_t(group), uint8_t(scene), name};
    return 0;
}

int binding_send_private(ENCODING_S& enc, const BINDING_S& binding) {
    return enc.command(Z3_CLUSTER_COMMON_PRIVATE, 0xE1, UINT8, binding.button, {},
                       ByteWriter().le16(binding.group).u8(binding.scene).take());
}

uint32_t uddd2_of(const TY_APS_FRAME_S& frame) {
    const DEV_IF_PTR dev = rori_iot_get_dev_if(zb_eui64_text(frame.eui64));
    return dev ? dev->uddd2 : 0;
}

}  // namespace encoder
