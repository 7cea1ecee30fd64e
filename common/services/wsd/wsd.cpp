#include "common/services/wsd/wsd.h"

#include <cstdio>

#include "common/base/debug/assert.h"
#include "common/base/digest/checksum.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/network/interface/net_iface.h"
#include "common/network/web_services/web_device.h"
#include "common/network/web_services/web_service.h"
#include "common/services/wsd/print/wsd_print.h"
#include "common/services/wsd/wsd_config.h"
#include "common/services/wsd/wsd_log.h"
#include "common/settings/nvram/stored_record.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/uuid/uuid.h"

namespace {

struct wsd_perm_vars_t {
    std::uint8_t enabled = wsd_oem_get_config().default_enabled;
    std::uint8_t padding[3] = {};
    std::uint32_t checksum = 0;      // of name, addresses and firmware version, as last known
    std::uint32_t meta_version = 0;  // how often they have changed
    char friendly_name[104] = {};    // empty until it is asked for
    std::uint32_t instance_id = 1;   // of the last start
    std::uint32_t port = web_services_port;
};
static_assert(sizeof(wsd_perm_vars_t) == 124);

stored_record<wsd_perm_vars_t> settings;

// --- what the device says of itself

template <typename Getter>
const char *platform_text(Getter get)
{
    const char *text = "";
    get(&text);
    return text;
}

std::string make_friendly_name(const std::string &host)
{
    return host + " (" + platform_text(plat_get_model_name) + ')';
}

std::string hardware_id()
{
    std::uint16_t vendor = 0, product = 0;
    plat_get_usb_vid(&vendor);
    plat_get_usb_pid(&product);
    char text[18];
    std::snprintf(text, sizeof text, "VEN_%04x&DEV_%04x", vendor, product);
    return text;
}

std::uint32_t wsd_network_checksum(const host_identity &self)
{
    std::string text = self.name;
    if (self.ipv4 != 0)
        text += inet_addr_to_text(self.ipv4);
    for (const tm_in6_addr &address : self.ipv6)
        text += inet_addr_to_text(address);
    text += platform_text(plat_get_firmware_version);
    WSD_LOG(LOG_DEBUG, "WSD: Checksum string: %s\n", text.c_str());
    return static_cast<std::uint32_t>(inet_checksum(text.data(), text.size()));
}

// Returns whether the metadata has a new version: only that makes clients read it again.
bool update_version(const host_identity &self)
{
    std::uint32_t checksum = wsd_network_checksum(self);
    if (checksum == settings->checksum)
        return false;
    WSD_LOG(LOG_INFO, "WSD: Updating MetaVersion\n");
    settings.change([=](wsd_perm_vars_t &vars) {
        vars.checksum = checksum;
        ++vars.meta_version;
    });
    return true;
}

// Each start has a new instance id, so that clients know that the device has begun anew.
void count_start()
{
    settings.change([](wsd_perm_vars_t &vars) {
        vars.instance_id = vars.instance_id == UINT32_MAX ? 1 : vars.instance_id + 1;
    });
    WSD_LOG(LOG_INFO, "WSD: InstanceID: %d\n", settings->instance_id);
}

web_device_description describe_new_instance(const host_identity &self)
{
    count_start();
    const wsd_config_vals &config = wsd_oem_get_config();
    char uuid[uuid_text_size];
    uuid_to_string(uuid, sizeof uuid);
    return {.uuid = uuid,
            .friendly_name = make_friendly_name(self.name),
            .firmware_version = platform_text(plat_get_firmware_version),
            .serial_number = platform_text(plat_get_serial_number),
            .manufacturer = config.manufacturer,
            .manufacturer_url = config.manufacturer_url,
            .model_name = platform_text(plat_get_model_name),
            .model_number = platform_text(plat_get_sku),
            .model_url = config.model_url,
            .hardware_id = hardware_id(),
            .instance_id = settings->instance_id,
            .metadata_version = settings->meta_version};
}

// --- OIDs and the command

constexpr oid_callback_entry_t oids[] = {
    {OID_NETWORK_WSD_ENABLED,
     [](oid_t, std::uint32_t, oid_reply &reply) {
         return reply.put(std::uint32_t{wsd_get_enabled()});
     },
     [](oid_t, std::uint32_t, const oid_value &value) {
         return wsd_set_enabled(value.number != 0);
     },
     [](oid_t, std::uint32_t, const oid_value &value) {
         return value.number <= 1 ? 0 : OID_ERROR;
     }},
    {OID_NETWORK_WSD_PORT_NUMBER,
     [](oid_t, std::uint32_t, oid_reply &reply) { return reply.put(settings->port); }},
};

int show_threads(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_printf("Index    Name          state\n");
    int index = 0;
    for (const served_request &request : web_services_requests())
        cmd_printf("  %d      %s   %d  \n", index++, request.operation.c_str(),
                   request.thread_state);
    return 0;
}

constexpr cmd_definition commands[] = {
    {"wsd", nullptr, nullptr, nullptr, nullptr},
    {"wsd threads", "Show threads info", nullptr, nullptr, show_threads, cmd_harmless},
};

}  // namespace

bool wsd_get_enabled()
{
    return settings->enabled == 1;
}

int wsd_set_enabled(bool enabled)
{
    if (enabled == wsd_get_enabled())
        return 0;
    int result = settings.change([=](wsd_perm_vars_t &vars) { vars.enabled = enabled; });
    web_device_update();
    // An event thread takes leave of both services' subscribers, since it may wait for them.
    if (!enabled)
        wsd_print_events().post([now = tx_time_get()] { web_services_end_subscriptions(now); });
    return result;
}

std::string wsd_get_friendly_name()
{
    if (settings->friendly_name[0] == '\0') {
        std::string name = make_friendly_name(current_host_identity().name);
        settings.change([&](wsd_perm_vars_t &vars) {
            str_copy(vars.friendly_name, sizeof vars.friendly_name, name);
        });
    }
    return settings->friendly_name;
}

void net_wsd_init()
{
    settings.open("WSD*", 7, [](const wsd_perm_vars_t &vars) {
        return vars.friendly_name[sizeof vars.friendly_name - 1] == '\0';
    });
    oid_register(oids);
    cmd_register_all(commands);
    web_device_init({.is_enabled = wsd_get_enabled,
                     .describe = describe_new_instance,
                     .has_changed = update_version});
}
