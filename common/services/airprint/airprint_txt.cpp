// airprint_txt.cpp: the lists of TXT entries, one for each service type.
#include <algorithm>
#include <span>
#include <string_view>

#include "common/base/text/str.h"
#include "common/scan/settings/scancap.h"
#include "common/services/airprint/airprint.h"
#include "common/settings/oid/oid_names.h"

namespace {

constexpr std::uint32_t most_entries = 40;

constexpr net_mdns_txt_entry_t print_entries[] = {
    {.name = "URF", .oid = OID_AIRPRINT_URF_SUPPORTED},
    {.name = "kind", .oid = OID_AIRPRINT_PRINTER_KIND},
};

int get_scan_source(oid_t, std::uint32_t index, const char *, char *buffer, std::uint32_t *length)
{
    constexpr std::string_view sources[] = {"platen", "adf"};
    const std::size_t count = scancap_get().has_adf ? std::size(sources) : 1;
    if (index >= count)
        return OID_NO_MORE;
    *length = static_cast<std::uint32_t>(sources[index].copy(buffer, *length));
    return 0;
}

// Where eSCL is served, and what it offers.
constexpr net_mdns_txt_entry_t scan_entries[] = {
    {"rs", "eSCL"},
    {.name = "is", .trans_func = get_scan_source},
    {"cs", "color,grayscale,binary"},
    {"duplex", "F"},
    {"pdl", "application/pdf,image/jpeg"},
};

struct txt_list {
    std::string_view service_type;
    std::span<const net_mdns_txt_entry_t> own_entries;
    net_mdns_txt_entry_t entries[most_entries] = {};
    std::uint32_t count = 0;

    // False when the list is full.
    bool add(const net_mdns_txt_entry_t &entry)
    {
        auto has_the_name = [&](auto &known) { return str_equal_nocase(known.name, entry.name); };
        net_mdns_txt_entry_t *place = std::find_if(entries, entries + count, has_the_name);
        if (place == std::end(entries))
            return false;
        if (place == entries + count)
            ++count;
        *place = entry;
        return true;
    }

    bool add_all(std::span<const net_mdns_txt_entry_t> more)
    {
        for (const net_mdns_txt_entry_t &entry : more) {
            if (!add(entry))
                return false;
        }
        return true;
    }
};

txt_list lists[] = {
    {"_ipp._tcp", print_entries},
    {"_ipps._tcp", print_entries},
    {"_uscan._tcp", scan_entries},
    {"_uscans._tcp", scan_entries},
};

txt_list *find_list(std::string_view service_type)
{
    txt_list *found = std::ranges::find(lists, service_type, &txt_list::service_type);
    return found != std::end(lists) ? found : nullptr;
}

}  // namespace

int airprint_mdns_txt_add_entries(const net_mdns_txt_entry_t *entries, std::uint32_t count,
                                  const char *service_type)
{
    txt_list *list = find_list(service_type);
    if (!list)
        return -1;
    const bool is_first_time = list->count == 0;
    const bool has_room =
        list->add_all({entries, count}) && (!is_first_time || list->add_all(list->own_entries));
    return has_room ? 0 : -1;
}

std::uint32_t airprint_mdns_txt_get_entries(const char *service_type,
                                            const net_mdns_txt_entry_t **entries)
{
    const txt_list *list = find_list(service_type);
    *entries = list ? list->entries : nullptr;
    return list ? list->count : 0;
}
