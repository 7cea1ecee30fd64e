/*
 * Keeps the settings of each interface in memory, saves them in NVRAM, and tells the other network
 * code when they change. A setter goes through change() to edit_settings(), which edits a copy
 * under the lock, checks it, compares it with the current record and saves it if it differs; the
 * notification follows once the lock is released. Getters read from a copy of the whole record.
 * net_iface_vars_init() has to come first, as it creates the lock that loading and all later
 * access need, and net_iface_vars_load() then fills the slot of an interface.
 */
#include "common/network/interface/net_iface_vars.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <iterator>

#include "common/network/interface/net_iface_ctxt.h"
#include "common/network/threads/net_thread.h"
#include "common/settings/nvram/nvram.h"
#include "common/system/platform/platform.h"

namespace {

using vars_t = net_iface_perm_vars_t;

constexpr std::uint32_t block_version = 6;
constexpr unsigned longest_ipv6_prefix = 128;
// Indexed by the server number of the DNS getter and setter, 0 for the primary. Its size is also
// their range check.
constexpr std::uint32_t vars_t::*dns_fields[] = {&vars_t::ipv4_dns_primary,
                                                 &vars_t::ipv4_dns_secondary};

// A place in bytes lets one piece of code copy any setting, whatever its type.
struct field_place {
    std::size_t offset, size;
};

// Where each setting lies in the record, by net_iface_var_id_t.
#define FIELD(name) (field_place{offsetof(vars_t, name), sizeof(vars_t::name)})
// The selector is used directly as an index, so the order must be that of the enumerators. A new
// setting needs its entry at the same position.
constexpr field_place fields[] = {
    FIELD(hostname_origin),    FIELD(domain_origin),
    FIELD(hostname),           FIELD(domain),
    FIELD(ipv4_enabled),       FIELD(ipv4_config_options),
    FIELD(ipv4_config_method), FIELD(ipv4_addr),
    FIELD(ipv4_subnet_mask),   FIELD(ipv4_gateway),
    FIELD(ipv4_wins_addr),     FIELD(ipv4_autoip_addr),
    FIELD(ipv4_dns_primary),   FIELD(ipv4_dns_secondary),
    FIELD(ipv6_enabled),       FIELD(ipv6_config_options),
    FIELD(ipv6_addr),          FIELD(raw_io_enabled),
};
#undef FIELD
// Catches a missing or surplus entry, but not two that are swapped.
static_assert(std::size(fields) == NET_IFACE_VAR_RAW_IO_ENABLED + 1);

// Shared by all interfaces, with one slot for each, found by its iface_enum. The lock guards the
// records.
struct {
    tx_mutex lock;
    struct {
        vars_t vars;
        nvram_handle_t *handle = nullptr;  // null: changes hold for this run only
    } slots[NET_MAX_INTERFACES];
    void (*raw_io_hook)(unsigned index) = nullptr;
} store;

// Applied to what NVRAM gives as well as to every edit. The last byte of each name must be zero,
// because readers make a string of the field and would otherwise run past its end.
bool is_valid(const vars_t &vars)
{
    return vars.hostname_origin <= NET_IFACE_ORIGIN_DHCPV6 &&
           vars.domain_origin <= NET_IFACE_ORIGIN_DHCPV6 &&
           vars.hostname[sizeof vars.hostname - 1] == '\0' &&
           vars.domain[sizeof vars.domain - 1] == '\0' &&
           vars.ipv4_config_method <= NET_IFACE_IPV4_CONFIGURED_AUTOIP &&
           vars.ipv6_addr.prefix_len <= longest_ipv6_prefix;
}

// Called by the NVRAM code with the stored block. A good block is copied to the slot; otherwise
// the defaults go both to the slot and to the block, and the return value asks for it to be
// written.
int net_iface_vars_nvram_init(nvram_init_type_t init_type, std::uint32_t, void *init_loc,
                              std::uint32_t init_loc_size, std::uintptr_t user_data)
{
    DBG_ASSERT(NULL != init_loc);
    DBG_ASSERT(sizeof(net_iface_perm_vars_t) <= init_loc_size);
    const auto &iface = *reinterpret_cast<const net_iface_ctxt *>(user_data);
    // Gets the address of init_type because it may change it, and so has to run before the type is
    // tested.
    plat_check_restore_pending(&init_type);

    mutex_guard guard{store.lock};
    vars_t &vars = store.slots[iface.iface_enum].vars;
    // Copied before it is checked. The lock keeps readers from seeing a bad block, which is
    // replaced by the defaults below before the lock is released.
    std::memcpy(&vars, init_loc, sizeof vars);
    if (init_type == NVRAM_OK && is_valid(vars))
        return NVRAM_WRITE_IF_CHANGED;
    vars = iface.oem_config.defaults;
    std::memcpy(init_loc, &vars, sizeof vars);
    return NVRAM_WRITE_LOCATION;
}

// `unchanged` is kept apart from `changed` so that a setter can report success without causing a
// restart.
enum class outcome { invalid, unchanged, changed };

// Applies `edit` to the settings, and saves them if that has changed them.
template <typename Edit>
outcome edit_settings(const net_iface_ctxt &iface, Edit edit)
{
    // Held from reading the record to saving it, so that of two simultaneous setters neither
    // undoes the other's change.
    mutex_guard guard{store.lock};
    auto &[vars, handle] = store.slots[iface.iface_enum];
    // The edit works on a copy, so one that is refused leaves the record in use as it was.
    vars_t edited = vars;
    edit(edited);
    if (!is_valid(edited))
        return outcome::invalid;
    // Compares raw bytes, including those after the end of a name and any padding. Edits must
    // therefore write equal values as equal bytes, or an unchanged setting would count as changed.
    if (std::memcmp(&edited, &vars, sizeof vars) == 0)
        return outcome::unchanged;
    vars = edited;
    if (handle)
        nvram_set_var(handle, &vars);
    return outcome::changed;
}

using notify_func = void (*)(net_iface_ctxt &iface);

// What all setters share. `notify` may be null.
template <typename Edit>
int change(unsigned index, notify_func notify, Edit edit)
{
    net_iface_ctxt *iface = net_iface_get_by_index(index);
    if (!iface)
        return NET_IFACE_NOT_FOUND;
    outcome result = edit_settings(*iface, edit);
    // Called only now that edit_settings() has released the lock, so the notified code can take
    // other locks and read the settings.
    if (result == outcome::changed && notify)
        notify(*iface);
    return result == outcome::invalid ? NET_IFACE_FAIL : NET_IFACE_OK;
}

// The type comes from the member pointer alone. Thus `value` converts to the type of the field,
// and net_iface_set_var_ipv6_addr() can pass a braced list.
template <typename Field>
int set(unsigned index, Field vars_t::*field, std::type_identity_t<Field> value, notify_func notify)
{
    return change(index, notify, [&](vars_t &vars) { vars.*field = value; });
}

template <typename Field, typename Value>
int get(unsigned index, Field vars_t::*field, Value *value)
{
    return net_iface_query(index, value, [=](const net_iface_ctxt &iface) -> Value {
        return net_iface_vars(iface).*field;
    });
}

// Clears the rest of the field, so that equal names are equal bytes.
template <std::size_t size>
void assign(char (&field)[size], const char *text)
{
    // Without this, "lab" written over "office" would leave the bytes of "ce" after the
    // terminator, and the comparison in edit_settings() would find a difference from a fresh
    // "lab".
    std::ranges::fill(field, '\0');
    str_copy(field, size, text);
}

// Announces the host name if another one is in use afterwards, or it comes from another source.
template <typename Edit>
int change_hostname(unsigned index, Edit edit)
{
    // Asks for the effective name and its source, not for the stored fields, because a stored name
    // may be hidden by one from a server.
    auto in_use = [=] {
        char name[NET_IFACE_HOSTNAME_SIZE];
        net_iface_origin origin;
        net_iface_get_hostname(index, name, sizeof name);
        net_iface_get_hostname_origin(index, &origin);
        return std::pair{origin, std::string{name}};
    };
    auto before = in_use();
    // Passes no notification, since whether one is due depends on the comparison that follows and
    // not on whether the record has changed.
    int result = change(index, nullptr, edit);
    // The interface is looked up again without a null check, as NET_IFACE_OK means that change()
    // has just found it.
    if (result == NET_IFACE_OK && in_use() != before)
        net_hostname_change_notify(*net_iface_get_by_index(index));
    return result;
}

void notify_raw_io(net_iface_ctxt &iface)
{
    if (store.raw_io_hook)
        store.raw_io_hook(iface.treck_idx);
}

// Copies either the whole record or the bytes of one field. A selector that is neither
// NET_IFACE_VAR_ALL nor in the table changes nothing.
void net_iface_var_load_defaults(vars_t &vars, const vars_t &defaults, net_iface_var_id_t selector)
{
    if (selector == NET_IFACE_VAR_ALL) {
        vars = defaults;
    } else if (selector < std::size(fields)) {
        auto [offset, size] = fields[selector];
        std::memcpy(reinterpret_cast<std::byte *>(&vars) + offset,
                    reinterpret_cast<const std::byte *>(&defaults) + offset, size);
    }
}

}  // namespace

// --- for the interface manager

void net_iface_vars_init()
{
    net_check_created("NETVAR", "mutex", tx_mutex_create(store.lock, "netVar", true));
}

// Gives one character for 64 numbers: 10 is 'A', 36 is 'a', 62 is '+' and 63 is '/'. From 64 on,
// the result is a terminator, which would end a label at that point.
char net_iface_index_char(unsigned number)
{
    constexpr std::string_view digits =
        "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz+/";
    return number < digits.size() ? digits[number] : '\0';
}

void net_iface_vars_load(const net_iface_ctxt &iface)
{
    auto &[vars, handle] = store.slots[iface.iface_enum];
    // Each slot has its own label: slot 0 uses "NET0", and slot 10 would use "NETA". Stored
    // settings are found by it, so renumbering the slots would give an interface the settings of
    // another.
    const char label[] = {'N', 'E', 'T', net_iface_index_char(iface.iface_enum), '\0'};
    // The slot is filled by the callback, which needs the context for the slot number and the
    // defaults. If the registration fails, the defaults are used directly.
    if (nvram_register_var(&handle, label, block_version, sizeof vars, net_iface_vars_nvram_init,
                           reinterpret_cast<std::uintptr_t>(&iface)) != 0)
        vars = iface.oem_config.defaults;
}

// Returns a copy, so the fields agree with each other after the lock is released. Code that needs
// several settings should take one copy rather than call this for each.
net_iface_perm_vars_t net_iface_vars(const net_iface_ctxt &iface)
{
    mutex_guard guard{store.lock};
    return store.slots[iface.iface_enum].vars;
}

// Static values that the user has entered since the client started are kept.
void net_iface_store_lease(const net_iface_ctxt &iface, const tm_boot_entry &lease)
{
    edit_settings(iface, [&](vars_t &vars) {
        // Tested inside the edit and so under the lock; a test before the call could miss a switch
        // to static that happens in between.
        if (vars.is_static())
            return;
        vars.ipv4_addr = lease.address;
        vars.ipv4_subnet_mask = lease.mask;
        vars.ipv4_gateway = lease.router;
        // A lease that names no WINS server leaves the stored one in place, while address, mask
        // and router above are replaced even by 0.
        if (lease.wins[0] != 0)
            vars.ipv4_wins_addr = lease.wins[0];
        // The two DNS servers are replaced as a pair. If the lease has only one, the secondary
        // becomes 0 instead of staying from an earlier network.
        if (lease.dns[0] != 0) {
            vars.ipv4_dns_primary = lease.dns[0];
            vars.ipv4_dns_secondary = lease.dns[1];
        }
    });
}

// Goes to edit_settings() directly and not through change(), so recording an address doesn't ask
// for a restart. The same holds for the lease and the method.
void net_iface_store_var_ipv4_autoip_addr(const net_iface_ctxt &iface, std::uint32_t ipv4_addr)
{
    edit_settings(iface, [=](vars_t &vars) { vars.ipv4_autoip_addr = ipv4_addr; });
}

void net_iface_set_ipv4_config_method(const net_iface_ctxt &iface, net_iface_ipv4_method method)
{
    edit_settings(iface, [=](vars_t &vars) { vars.ipv4_config_method = method; });
}

// --- names

int net_iface_get_var_hostname_origin(unsigned index, net_iface_origin *origin)
{
    return get(index, &vars_t::hostname_origin, origin);
}

int net_iface_set_var_hostname_origin(unsigned index, net_iface_origin origin)
{
    return change_hostname(index, [=](vars_t &vars) { vars.hostname_origin = origin; });
}

int net_iface_get_var_domain_origin(unsigned index, net_iface_origin *origin)
{
    return get(index, &vars_t::domain_origin, origin);
}

// No check is needed here: an origin past the last enumerator is refused by is_valid(), which
// gives NET_IFACE_FAIL.
int net_iface_set_var_domain_origin(unsigned index, net_iface_origin origin)
{
    return set(index, &vars_t::domain_origin, origin, nullptr);
}

int net_iface_get_var_hostname(unsigned index, char *hostname, std::size_t size)
{
    return net_iface_query_text(index, hostname, size, [](const net_iface_ctxt &iface) {
        return std::string{net_iface_vars(iface).hostname};
    });
}

int net_iface_set_var_hostname(unsigned index, const char *hostname)
{
    DBG_ASSERT(NULL != hostname);
    // The characters have to be checked here, since is_valid() looks only at the last byte of the
    // name. An overlong name isn't refused but cut to the field.
    if (net_iface_hostname_is_invalid(hostname))
        return NET_IFACE_FAIL;
    return change_hostname(index, [=](vars_t &vars) { assign(vars.hostname, hostname); });
}

int net_iface_get_var_domain(unsigned index, char *domain, std::size_t size)
{
    return net_iface_query_text(index, domain, size, [](const net_iface_ctxt &iface) {
        return std::string{net_iface_vars(iface).domain};
    });
}

int net_iface_set_var_domain(unsigned index, const char *domain)
{
    DBG_ASSERT(NULL != domain);
    if (net_iface_domain_is_invalid(domain))
        return NET_IFACE_FAIL;
    // Nobody is notified of a new domain, unlike a new host name.
    return change(index, nullptr, [=](vars_t &vars) { assign(vars.domain, domain); });
}

// --- IPv4

int net_iface_get_var_ipv4_enabled(unsigned index, bool *enabled)
{
    return get(index, &vars_t::ipv4_enabled, enabled);
}

// A change of this setting restarts the interface after a delay; setting the value that is already
// stored does nothing.
int net_iface_set_var_ipv4_enabled(unsigned index, bool enabled)
{
    return set(index, &vars_t::ipv4_enabled, enabled, net_config_change_notify);
}

int net_iface_get_var_ipv4_config_options(unsigned index, std::uint32_t *options)
{
    return get(index, &vars_t::ipv4_config_options, options);
}

// An interface that becomes static keeps the address and the mask that it has, where none is
// stored. Without an address, the web page on which the user sets one couldn't be reached. And who
// sets only the address there leaves the mask that the page shows.
int net_iface_set_var_ipv4_config_options(unsigned index, std::uint32_t options)
{
    std::uint32_t address, mask;
    // Read before the edit and outside the settings' lock. Both values are 0 while the interface
    // has no address, and the stored zeros then stay.
    net_iface_get_ipv4_addr(index, &address);
    net_iface_get_ipv4_subnet_mask(index, &mask);
    return change(index, net_config_change_notify, [=](vars_t &vars) {
        vars.ipv4_config_options = options;
        if (vars.is_static() && vars.ipv4_addr == 0)
            vars.ipv4_addr = address;
        if (vars.is_static() && vars.ipv4_subnet_mask == 0)
            vars.ipv4_subnet_mask = mask;
    });
}

// Gives the method recorded by net_iface_set_ipv4_config_method(). There is no public setter that
// takes an index, as users make their choice through the options.
int net_iface_get_ipv4_config_method(unsigned index, net_iface_ipv4_method *method)
{
    return get(index, &vars_t::ipv4_config_method, method);
}

int net_iface_get_var_ipv4_addr(unsigned index, std::uint32_t *ipv4_addr)
{
    return get(index, &vars_t::ipv4_addr, ipv4_addr);
}

int net_iface_set_var_ipv4_addr(unsigned index, std::uint32_t ipv4_addr)
{
    return set(index, &vars_t::ipv4_addr, ipv4_addr, net_config_change_notify);
}

int net_iface_get_var_ipv4_subnet_mask(unsigned index, std::uint32_t *mask)
{
    return get(index, &vars_t::ipv4_subnet_mask, mask);
}

int net_iface_set_var_ipv4_subnet_mask(unsigned index, std::uint32_t mask)
{
    return set(index, &vars_t::ipv4_subnet_mask, mask, net_config_change_notify);
}

int net_iface_get_var_ipv4_gateway(unsigned index, std::uint32_t *ipv4_addr)
{
    return get(index, &vars_t::ipv4_gateway, ipv4_addr);
}

int net_iface_set_var_ipv4_gateway(unsigned index, std::uint32_t ipv4_addr)
{
    return set(index, &vars_t::ipv4_gateway, ipv4_addr, net_config_change_notify);
}

// The stored address need not be a manual one, since net_iface_store_lease() puts the server of a
// lease into the same field.
int net_iface_get_manual_ipv4_wins_addr(unsigned index, std::uint32_t *ipv4_addr)
{
    return get(index, &vars_t::ipv4_wins_addr, ipv4_addr);
}

int net_iface_set_var_ipv4_wins_addr(unsigned index, std::uint32_t ipv4_addr)
{
    return set(index, &vars_t::ipv4_wins_addr, ipv4_addr, net_config_change_notify);
}

int net_iface_get_var_ipv4_dns_addr(unsigned index, unsigned which, std::uint32_t *ipv4_addr)
{
    *ipv4_addr = 0;
    // `which` is 0 or 1. For any other number the caller gets the error and an address of 0, which
    // was written before the test.
    return which < std::size(dns_fields) ? get(index, dns_fields[which], ipv4_addr)
                                         : NET_IFACE_OUT_OF_RANGE;
}

int net_iface_set_var_ipv4_dns_addr(unsigned index, unsigned which, std::uint32_t ipv4_addr)
{
    return which < std::size(dns_fields)
               ? set(index, dns_fields[which], ipv4_addr, net_config_change_notify)
               : NET_IFACE_OUT_OF_RANGE;
}

int net_iface_get_var_ipv4_autoip_addr(unsigned index, std::uint32_t *ipv4_addr)
{
    return get(index, &vars_t::ipv4_autoip_addr, ipv4_addr);
}

// --- IPv6

int net_iface_get_var_ipv6_enabled(unsigned index, bool *enabled)
{
    return get(index, &vars_t::ipv6_enabled, enabled);
}

int net_iface_set_var_ipv6_enabled(unsigned index, bool enabled)
{
    // Uses the IPv6 notification, as the options below do, whereas the manual IPv6 address asks
    // for the general one.
    return set(index, &vars_t::ipv6_enabled, enabled, net_ipv6_change_notify);
}

int net_iface_get_var_ipv6_config_options(unsigned index, std::uint16_t *options)
{
    return get(index, &vars_t::ipv6_config_options, options);
}

int net_iface_set_var_ipv6_config_options(unsigned index, std::uint16_t options)
{
    return set(index, &vars_t::ipv6_config_options, options, net_ipv6_change_notify);
}

int net_iface_get_var_ipv6_addr(unsigned index, net_ipv6_addr *ipv6_addr)
{
    return get(index, &vars_t::ipv6_addr, ipv6_addr);
}

// The caller's padding is left out, so that equal settings are equal bytes.
int net_iface_set_var_ipv6_addr(unsigned index, const net_ipv6_addr &ipv6_addr)
{
    // A prefix length above 128 is refused by is_valid(), and the old address then stays.
    return set(index, &vars_t::ipv6_addr, {ipv6_addr.addr, ipv6_addr.prefix_len},
               net_config_change_notify);
}

// --- printing to TCP port 9100

int net_iface_get_var_raw_io_enabled(unsigned index, bool *enabled)
{
    return get(index, &vars_t::raw_io_enabled, enabled);
}

int net_iface_set_var_raw_io_enabled(unsigned index, bool enabled)
{
    // The hook runs only if the value really changes, and after it has been stored, so it can read
    // the new value.
    return set(index, &vars_t::raw_io_enabled, enabled, notify_raw_io);
}

void net_iface_set_raw_io_hook(void (*changed)(unsigned index))
{
    // There is one hook for all interfaces. A second call replaces the first, and null removes it.
    store.raw_io_hook = changed;
}

// --- defaults

int net_iface_var_restore_defaults(unsigned index, net_iface_var_id_t selector)
{
    net_iface_ctxt *iface = net_iface_get_by_index(index);
    if (!iface)
        return NET_IFACE_NOT_FOUND;
    // Asked anew: the printer's own network follows the settings of its DHCP server.
    net_iface_instance_oem_config_t config = iface->oem_config;
    // Starts from a copy of the configuration kept in the context, which itself isn't altered by
    // this.
    net_iface_instance_get_oem_config(iface->iface_enum, &config);
    // Remembered because the edit may restore this setting along with others, and edit_settings()
    // doesn't tell which of them has changed.
    bool raw_io_before = net_iface_vars(*iface).raw_io_enabled;
    edit_settings(*iface, [&](vars_t &vars) {
        net_iface_var_load_defaults(vars, config.defaults, selector);
    });
    if (net_iface_vars(*iface).raw_io_enabled != raw_io_before)
        notify_raw_io(*iface);
    // Asked for even if every value was the default already, so a caller can rely on a restart.
    // This is why change() isn't used here.
    net_config_change_notify(*iface);
    return NET_IFACE_OK;
}
