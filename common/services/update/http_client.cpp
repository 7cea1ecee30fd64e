/*
 * Runs the search for firmware and its download in a thread of their own, one request at a time
 * from a short queue. The functions for other threads only change the state in `client` and queue
 * a request. An offer passes from get_config through `newer` to http_client_start_upgrade, which
 * copies it to `chosen` for upgrade to fetch and hand to the flash code.
 */
#include "common/services/update/http_client.h"

#include <cstring>
#include <optional>

#include "common/base/threads/threads.h"
#include "common/base/version/version.h"
#include "common/network/threads/net_thread.h"
#include "common/print/parsers/acl/burn_flash.h"
#include "common/services/update/log.h"
#include "common/services/update/update_server.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"
#include "kits/kernel/guards.h"

namespace {

enum http_client_request : std::uint32_t { request_config, request_upgrade };

struct {
    tx_thread thread;
    net_queue<http_client_request, 2> queue;
    http_config_state config = http_config_downloading;
    tx_mutex lock{.name = "httpc newer"};  // of `newer`
    std::optional<update_offer> newer;     // forgotten with the next request for the configuration
    update_offer chosen;                   // what is downloaded
    http_download_state download = http_download_idle;
} client;

// --- in the thread "httpctimerThread"

bool is_newer(const std::string &version)
{
    std::string stored = aclburnflash_get_stored_version();
    HTTPC_LOG(LOG_NOTICE, "httpc: offered %s, running %s, stored %s\n", version.c_str(),
              fw_version_string, stored.empty() ? "none" : stored.c_str());
    // strverscmp compares runs of digits as numbers, so 3.10 is newer than 3.9. Any version beats
    // the empty string of a missing stored one. Comparing with the stored version keeps firmware
    // that is already in the flash from being offered again.
    return strverscmp(version.c_str(), fw_version_string) > 0 &&
           strverscmp(version.c_str(), stored.c_str()) > 0;
}

void get_config()
{
    std::optional<update_offer> offer = update_server_get_offer();
    // An offer that isn't newer still counts as done, but leaves `newer` empty. The lock is taken
    // only after the server has answered, so that nobody waits for the network.
    if (offer && is_newer(offer->version)) {
        mutex_guard guard{client.lock};
        client.newer = offer;
    }
    client.config = offer ? http_config_done : http_config_failed;
}

void upgrade()
{
    update_image image = update_server_get_image(client.chosen);
    if (image.size == 0) {
        client.download = http_download_failed;
        return;
    }
    client.download = http_download_done;
    std::span<const char> rest{image.bytes.get(), image.size};
    // Hands out the image in pieces as large as the buffer allows: 10000 bytes through a buffer of
    // 4096 go as 4096, 4096 and 1808, and then 0.
    aclburnflash_download([&](std::span<char> buffer) {
        std::span<const char> next = rest.first(std::min(rest.size(), buffer.size()));
        std::ranges::copy(next, buffer.begin());
        rest = rest.subspan(next.size());
        return static_cast<int>(next.size());
    });
}

void run_client(std::uintptr_t)
{
    for (;;) {
        if (client.queue.receive() == request_config)
            get_config();
        else
            upgrade();
    }
}

// --- for any thread

constexpr oid_callback_entry_t oids[] = {
    {OID_HTTPC_UPGRADE_CFG_DOWNLOADED,
     [](oid_t, std::uint32_t, oid_reply &reply) {
         return reply.put(std::uint32_t{client.config});
     }},
    {OID_HTTPC_UPGRADE_NEED_EXEC,
     [](oid_t, std::uint32_t, oid_reply &reply) {
         return reply.put(std::uint32_t{client.newer.has_value()});
     }},
};

}  // namespace

int http_client_get_config()
{
    // Set before the request is queued: the thread could otherwise finish first, and have its
    // result overwritten.
    client.config = http_config_downloading;
    {
        mutex_guard guard{client.lock};
        client.newer.reset();
    }
    return client.queue.send(request_config) == TX_SUCCESS ? 0 : -1;
}

int http_client_start_upgrade()
{
    mutex_guard guard{client.lock};
    if (!client.newer || client.download == http_download_runs)
        return -1;
    // A copy, because another search may clear `newer` while the download runs. The lock keeps
    // that from happening between the check and the copy.
    client.chosen = *client.newer;
    client.download = http_download_runs;
    return client.queue.send(request_upgrade) == TX_SUCCESS ? 0 : -1;
}

http_download_state http_download_firmware()
{
    return client.download;
}

void http_client_init()
{
    // The settings and the queue must be ready before the thread that uses them starts.
    update_server_init();
    oid_register(oids);
    net_check_created("httpc", "queue", client.queue.create("httpctimerMsgQ"));
    net_check_created(
        "httpc", "thread",
        threads_start(client.thread, "httpctimerThread", run_client, {.stack_size = 81920}));
}
