#include "panel_svc/rori_uf_db.h"

#include <array>

#include "runtime/tal_file.h"
#include "storage/store_file.h"

namespace {

constexpr char USER_PARAM_FILE[] = "user_param_key";
constexpr size_t TEXT_MAX = 4096;

bool read_text(const std::string& path, std::string& text) {
    FILE* file = uf_open(path, "r");
    if (!file) {
        PR_ERR("cannot open file");
        return false;
    }
    std::array<uint8_t, TEXT_MAX> bytes;
    const int count = uf_read(file, bytes);
    (void)uf_close(file);  // only read
    if (count <= 0) {
        PR_ERR("uf read error %d", count);
        return false;
    }
    text = text_of(std::span(bytes).first(count));
    return true;
}

}  // namespace

int uf_kv_write(const std::string& path, std::string_view text) {
    if (path.empty()) return OPRT_INVALID_PARM;
    PR_DEBUG("open:%s", path.c_str());
    if (text.empty()) {
        PR_ERR("uf_kv_write fail %d", 0);
        return OPRT_COM_ERROR;
    }
    if (replace_file(path, bytes_of(text)) != OPRT_OK) {
        PR_ERR("write to file error");
        return OPRT_COM_ERROR;
    }
    PR_DEBUG("uf_kv_write ok %d", int(text.size()));
    return OPRT_OK;
}

int uf_kv_read(const std::string& path, std::string& text) {
    if (path.empty()) return OPRT_INVALID_PARM;
    if (!read_text(path, text)) {
        PR_ERR("uf_kv_read err!");
        return OPRT_UF_READ_FAILED;
    }
    PR_DEBUG("uf_kv_read ok:%s", path.c_str());  // not the text: it may be a key
    return OPRT_OK;
}

int uf_user_param_write(std::string_view text) {
    if (text.empty()) return OPRT_INVALID_PARM;
    const int ret = uf_kv_write(USER_PARAM_FILE, text);
    if (ret != OPRT_OK) PR_ERR("kvs_write err:%d", ret);
    return ret;
}

int uf_user_param_read(std::string& text) {
    const int ret = uf_kv_read(USER_PARAM_FILE, text);
    if (ret != OPRT_OK) PR_ERR("kvs_read err:%d", ret);
    return ret;
}
