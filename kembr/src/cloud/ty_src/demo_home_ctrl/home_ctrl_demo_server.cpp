#include "kembr/src/cloud/ty_src/demo_home_ctrl/home_ctrl_demo_server.h"

#include <system_error>
#include <thread>

#include "kembr/src/cloud/ty_src/demo_home_ctrl/demo_protocols.h"
#include "runtime/tal_log.h"
#include "runtime/tal_net.h"
#include "runtime/tal_os.h"
#include "runtime/types.h"

namespace {

constexpr int BACKLOG = 20;
constexpr uint32_t ACCEPT_PAUSE_MS = 100;  // the cause, such as a lack of descriptors, may last

bool home_ctrl_demo_socket_init(int fd) {
    if (tal_net_set_reuse(fd) != 0) {
        PR_ERR("setsocketopt failed");
        return false;
    }
    if (tal_net_bind(fd, 0, HOME_CTRL_DEMO_PORT) != 0) {
        PR_ERR("home control sdk demo socket bind error");
        return false;
    }
    PR_DEBUG("listen %d port", HOME_CTRL_DEMO_PORT);
    if (tal_net_listen(fd, BACKLOG) != 0) {
        PR_ERR("listen %d failed", HOME_CTRL_DEMO_PORT);
        return false;
    }
    return true;
}

void serve(int fd) {
    PR_DEBUG("client connect success");
    const auto client = std::make_shared<DemoClient>(fd);
    DEMO_SESSION_S session = {.client = client};
    while (const std::optional<std::string> line = client->read_line())
        (void)home_ctrl_demo_request_handle(session, *line);  // the client has what it is to know
    for (const auto& [number, handle] : session.handles) (void)rori_home_ctrl_dev_close(handle);
    client->close();
    PR_DEBUG("dis connect connect_id : %d", fd);
}

void home_ctrl_demo_server_task() {
    const int listener = tal_net_socket_create(false);
    if (!home_ctrl_demo_socket_init(listener)) {
        tal_net_close(listener);
        return;
    }
    for (;;) {
        uint32_t ip = 0;
        uint16_t port = 0;
        if (const int fd = tal_net_accept(listener, ip, port); fd >= 0) {
            serve(fd);
        } else {
            PR_WARN("connect failed");
            tal_system_sleep(ACCEPT_PAUSE_MS);
        }
    }
}

}  // namespace

int home_ctrl_demo_server_start() {
    try {
        std::thread(home_ctrl_demo_server_task).detach();
    } catch (const std::system_error& error) {
        PR_WARN("Create Thread Fails %d", error.code().value());
        return OPRT_COM_ERROR;
    }
    return OPRT_OK;
}
