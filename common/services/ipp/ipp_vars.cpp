#include "common/services/ipp/ipp_vars.h"

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/services/discovery/mdns/mdns.h"
#include "common/services/ipp/ipp.h"
#include "common/services/ipp/ipp_log.h"
#include "common/settings/nvram/stored_record.h"
#include "common/settings/oid/oid_names.h"

namespace {

struct ipp_perm_vars_t {
    std::uint8_t enabled[NUM_IPP_PROTOCOLS] = {1, 1};
};

struct {
    stored_record<ipp_perm_vars_t> stored;
    bool is_open = false;
} vars;

void ipp_vars_set_enable(bool enable, ipp_protocol protocol)
{
    IPP_LOG(LOG_DEBUG, "IPP_VAR: %s enter, enable: %d, type: %d\n", __func__, enable, protocol);
    vars.stored.change([=](ipp_perm_vars_t &changed) { changed.enabled[protocol] = enable; });
    IPP_LOG(LOG_DEBUG, "IPP_VAR: %s exit\n", __func__);
}

template <ipp_protocol protocol>
constexpr oid_callback_entry_t switch_oid(oid_t oid)
{
    return {
        oid,
        [](oid_t, std::uint32_t, oid_reply &reply) {
            return reply.put(std::uint32_t{ipp_vars_get_enabled(protocol)});
        },
        [](oid_t, std::uint32_t, const oid_value &value) {
            return ipp_set_protocol_active(value.number, protocol);
        },
        [](oid_t, std::uint32_t, const oid_value &value) {
            return value.number <= 1 ? 0 : OID_ERROR;
        },
    };
}

constexpr oid_callback_entry_t oids[] = {
    switch_oid<ipp_protocol_ipp>(OID_NETWORK_IPP_ENABLED),
    switch_oid<ipp_protocol_ipps>(OID_NETWORK_IPPS_ENABLED),
};

int view_enabled(int, char **)
{
    cmd_printf("IPP enabled:  %d\n", ipp_vars_get_enabled(ipp_protocol_ipp));
    cmd_printf("IPPS enabled: %d\n", ipp_vars_get_enabled(ipp_protocol_ipps));
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"ipp", "IPP debug", nullptr, nullptr, nullptr, cmd_harmless},
    {"ipp view_enabled", "View if IPP and/or IPPS enabled", nullptr, nullptr, view_enabled,
     cmd_harmless},
};

}  // namespace

void ipp_var_init()
{
    IPP_LOG(LOG_DEBUG, "IPP_VAR: %s enter\n", __func__);
    vars.stored.open("IPP", 1);
    vars.is_open = true;
    oid_register(oids);
    cmd_register_all(commands);
    IPP_LOG(LOG_DEBUG, "IPP_VAR: %s exit\n", __func__);
}

bool ipp_vars_get_enabled(ipp_protocol protocol)
{
    IPP_LOG(LOG_DEBUG_H, "IPP_VAR: %s enter, type: %d\n", __func__, protocol);
    if (protocol < NUM_IPP_PROTOCOLS)
        return vars.stored->enabled[protocol];
    IPP_LOG(LOG_ERR, "IPP_VAR: %s invalid IPP var type: %d\n", __func__, protocol);
    return false;
}

int ipp_set_protocol_active(bool enable, ipp_protocol protocol)
{
    DBG_ASSERT(protocol < NUM_IPP_PROTOCOLS);
    if (!vars.is_open)
        return -1;
    if (ipp_vars_get_enabled(protocol) == enable) {
        IPP_LOG(LOG_DEBUG, "IPP: %s - the enable for %d is the same, no change.\n", __func__,
                protocol);
        return 0;
    }
    ipp_vars_set_enable(enable, protocol);
    mdns_force_reregistration();
    return 0;
}

void ipp_var_restore_defaults()
{
    ipp_set_protocol_mode(ipp_mode_both);
}

ipp_protocol_mode ipp_get_protocol_mode()
{
    bool has_ipp = ipp_vars_get_enabled(ipp_protocol_ipp);
    if (has_ipp == ipp_vars_get_enabled(ipp_protocol_ipps))
        return ipp_mode_both;
    return has_ipp ? ipp_mode_ipp_only : ipp_mode_ipps_only;
}

int ipp_set_protocol_mode(ipp_protocol_mode mode)
{
    if (mode > ipp_mode_ipps_only)
        return IPP_UNKNOWN_MODE;
    ipp_set_protocol_active(mode != ipp_mode_ipps_only, ipp_protocol_ipp);
    return ipp_set_protocol_active(mode != ipp_mode_ipp_only, ipp_protocol_ipps);
}
