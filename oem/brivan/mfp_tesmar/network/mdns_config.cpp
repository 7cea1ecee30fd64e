// mdns_config.cpp: the services that this printer announces, with their subtypes and TXT records.
#include "common/services/discovery/mdns/mdns_config.h"

#include <algorithm>
#include <span>

#include "common/base/debug/assert.h"
#include "common/base/debug/dbg.h"
#include "common/network/http/http_resource.h"
#include "common/network/sockets/host_identity.h"
#include "common/services/airprint/airprint.h"
#include "common/services/cloud/cloud.h"
#include "common/services/lpd/lpd.h"
#include "common/services/raw/raw_io.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/uuid/uuid.h"

namespace {

constexpr std::uint32_t longest_item = 512;

// --- services

template <oid_t its_switch>
bool is_on()
{
    return oid_number(its_switch) != 0;
}

bool always()
{
    return true;
}

constexpr struct {
    net_mdns_service_t service;
    bool (*runs)();
} services[] = {
    {{"_pdl-datastream._tcp", "local.", net_raw_print_port}, is_on<OID_NETWORK_RAW_ENABLED>},
    {{"_http._tcp", "local.", http_port}, always},
    {{"_printer._tcp", "local.", net_lpd_port}, is_on<OID_NETWORK_LPD_ENABLED>},
    {{"_scanner._tcp", "local.", net_raw_scan_port}, always},
    {{"_ipp._tcp", "local.", http_ipp_port}, is_on<OID_NETWORK_IPP_ENABLED>},
    {{"_ipps._tcp", "local.", https_port}, is_on<OID_NETWORK_IPPS_ENABLED>},
    {{"_privet._tcp", "local.", gcpp_privet_port}, gcpp_local_discovery_active},
    {{"_uscan._tcp", "local.", http_ipp_port}, always},
    {{"_uscans._tcp", "local.", https_port}, always},
};

int net_mdns_config_get_service(unsigned index, net_mdns_service_t *service)
{
    if (index >= std::size(services))
        return NET_MDNS_NO_SUCH_ITEM;
    *service = services[index].service;
    return services[index].runs() ? 0 : NET_MDNS_NOT_ADVERTISED;
}

bool prints_urf()
{
    return is_on<OID_SM_URF_SUPPORT>();
}

// --- the values of TXT entries

// A value callback for a value of one item.
template <std::string (*value_of)(oid_t)>
int single(oid_t oid, std::uint32_t index, const char *, char *buffer, std::uint32_t *length)
{
    if (index > 0)
        return OID_NO_MORE;
    *length = value_of(oid).copy(buffer, *length);
    return 0;
}

std::string boolean(oid_t oid)
{
    std::uint32_t value;
    return oid_get_uint32(oid, 0, &value) != 0 ? "U" : value ? "T" : "F";
}

// OID_PRINT_PUNCH_SUPPORT is a text, which begins with a 3 when there is no punch.
std::string punch(oid_t oid)
{
    return oid_text(oid).starts_with('3') ? "F" : "T";
}

std::string product(oid_t)
{
    return "(" + oid_text(OID_SM_MAKE_AND_MODEL) + ")";
}

std::string mac_address(oid_t)
{
    return mac_addr_to_text(current_host_identity().mac);
}

std::string uuid(oid_t)
{
    char text[uuid_text_size] = "";
    uuid_to_string(text, sizeof text);
    return text;
}

std::string location(oid_t)
{
    char text[longest_item] = "";
    if (oid_get_string(OID_VENDOR_DEVICE_LOCATION, 0, text, sizeof text) != 0)
        dbg_printf("OID_VENDOR_DEVICE_LOCATION GET FAIL\n");
    return text;
}

std::string config_url(oid_t)
{
    return prints_urf() ? oid_text(OID_NETWORK_AIRPRINT_CONFIG_URL) : "";
}

int document_format(oid_t, std::uint32_t index, const char *, char *buffer, std::uint32_t *length)
{
    if (int result = oid_get_string(OID_SM_DOCUMENT_FORMAT_SUPPORTED, index, buffer, *length))
        return result;
    std::string_view format = buffer;
    *length = format.size();
    return format.find("/urf") != format.npos && !prints_urf() ? OID_SKIP : 0;
}

// --- TXT entries

using entry = net_mdns_txt_entry_t;

constexpr entry flag(const char *name, oid_t oid)
{
    return {.name = name, .oid = oid, .trans_func = single<boolean>};
}

constexpr entry txtvers{"txtvers", "1"}, qtotal{"qtotal", "1"}, priority{"priority", "40"};
constexpr entry pdl{.name = "pdl", .trans_func = document_format};
constexpr entry ty{.name = "ty", .oid = OID_PLATFORM_PRINT_NAME_STRING};
constexpr entry product_entry{.name = "product", .trans_func = single<product>};
constexpr entry usb_mfg{.name = "usb_MFG", .oid = OID_PLATFORM_USB_MFG_STRING};
constexpr entry usb_mdl{.name = "usb_MDL", .oid = OID_PLATFORM_PRINT_NAME_STRING};
constexpr entry uuid_entry{.name = "UUID", .trans_func = single<uuid>};
constexpr entry adminurl{.name = "adminurl", .trans_func = single<config_url>};

// AirPrint makes the lists of its four services from these.
constexpr entry default_entries[] = {
    txtvers,
    qtotal,
    pdl,
    {"rp", "ipp/print"},
    ty,
    product_entry,
    usb_mfg,
    usb_mdl,
    priority,
    {.name = "mac", .trans_func = single<mac_address>},
    {.name = "adminurl", .oid = OID_SM_PRINTER_URL},
    uuid_entry,
    {"Transparent", "T"},
    {"Binary", "T"},
    flag("Bind", OID_PRINT_BIND_SUPPORT),
    flag("Collate", OID_PRINT_COLLATE_SUPPORT),
    flag("Color", OID_PRINT_HAVE_COLOR),
    flag("Copies", OID_SCAN_SUPPORT),  // whatever scans can copy
    flag("Duplex", OID_DUPLEXER_SUPPORT),
    {"PaperCustom", "F"},
    {"PaperMax", "legal-A4"},
    {.name = "Punch", .oid = OID_PRINT_PUNCH_SUPPORT, .trans_func = single<punch>},
    flag("Scan", OID_SCAN_SUPPORT),
    flag("Fax", OID_FAX_SUPPORT),
    flag("Sort", OID_PRINT_SORT_SUPPORT),
    flag("Staple", OID_PRINT_STAPLE_SUPPORT),
    {.name = "note", .trans_func = single<location>},
    {"TLS", "1.2"},
    {"print_wfds", "T"},
    {"mopria-certified", "2.0"},
    {"mopria-certified-scan", "1.3"},
};

constexpr entry pdl_datastream_txt[] = {txtvers,
                                        qtotal,
                                        pdl,
                                        ty,
                                        product_entry,
                                        priority,
                                        adminurl,
                                        usb_mfg,
                                        usb_mdl,
                                        {"transparent", "T"},
                                        {"binary", "T"},
                                        flag("Duplex", OID_SM_DUPLEX_SUPPORTED),
                                        flag("Color", OID_PRINT_HAVE_COLOR)};

constexpr entry printer_txt[] = {
    txtvers,        qtotal,   {"rp", "auto"}, pdl,     ty,         product_entry,
    priority,       adminurl, usb_mfg,        usb_mdl, uuid_entry, {"transparent", "T"},
    {"binary", "T"}};

constexpr entry scanner_txt[] = {txtvers,
                                 usb_mfg,
                                 usb_mdl,
                                 ty,
                                 adminurl,
                                 {.name = "mfg", .oid = OID_PLATFORM_USB_MFG_STRING},
                                 {.name = "mdl", .oid = OID_PLATFORM_PRINT_NAME_STRING},
                                 uuid_entry,
                                 {"button", "T"},
                                 {"feeder", "T"},
                                 {"flatbed", "T"}};

// The last one says that the printer takes URF, and is left out when it doesn't.
constexpr const char *ipp_subtypes[] = {"_ePCL", "_universal"};

// For "_ipp._tcp" and "_ipps._tcp" only the subtypes count: their TXT records are AirPrint's lists.
struct service_details {
    std::string_view service_type;
    std::span<const entry> txt;
    std::span<const char *const> subtypes = {};
};

constexpr service_details details[] = {
    {"_pdl-datastream._tcp", pdl_datastream_txt},
    {"_ipp._tcp", default_entries, ipp_subtypes},
    {"_printer._tcp", printer_txt},
    {"_scanner._tcp", scanner_txt},
    {"_ipps._tcp", default_entries, ipp_subtypes},
};

const service_details *find_details(std::string_view service_type)
{
    const service_details *found =
        std::ranges::find(details, service_type, &service_details::service_type);
    return found == std::end(details) ? nullptr : found;
}

int read_item(const entry &txt_entry, std::uint32_t index, std::string *item)
{
    char buffer[longest_item] = "";
    std::uint32_t length = sizeof buffer, number = 0;
    int result;
    if (txt_entry.trans_func) {
        result = txt_entry.trans_func(txt_entry.oid, index, txt_entry.separator, buffer, &length);
        item->assign(buffer, result == 0 ? length : 0);
    } else if (oid_get_type(txt_entry.oid) == OID_TYPE_UINT32) {
        result = oid_get_uint32(txt_entry.oid, index, &number);
        *item = std::to_string(number);
    } else {
        result = oid_get_string(txt_entry.oid, index, buffer, length);
        *item = buffer;
    }
    return result;
}

int net_mdns_config_txt_entry_format(const entry &txt_entry, std::string *text)
{
    *text = std::string{txt_entry.name} + "=";
    if (txt_entry.value) {
        *text += txt_entry.value;
        return 0;
    }
    DBG_ASSERT(txt_entry.separator);
    const char *separator = "";
    for (std::uint32_t index = 0;; ++index) {
        std::string item;
        int result = read_item(txt_entry, index, &item);
        if (result == 0) {
            *text += separator + item;
            separator = txt_entry.separator;
        } else if (result != OID_SKIP) {
            return result == OID_NO_MORE ? 0 : result;
        }
    }
}

// --- the responder's callbacks

int net_mdns_config_get_txt_set_count(std::string_view, unsigned *count)
{
    *count = 1;
    return 0;
}

int net_mdns_config_get_txt_string(std::string_view service_type, unsigned txt_record_set_index,
                                   unsigned index, std::string *text)
{
    DBG_ASSERT(txt_record_set_index == 0);
    const service_details *service = find_details(service_type);
    if (!service || index >= service->txt.size())
        return NET_MDNS_NO_SUCH_ITEM;
    net_mdns_config_txt_entry_format(service->txt[index], text);
    return 0;
}

int net_mdns_config_get_subtype_count(std::string_view service_type, unsigned *count)
{
    const service_details *service = find_details(service_type);
    if (!service)
        return NET_MDNS_NO_SUCH_ITEM;
    *count = service->subtypes.size();
    if (*count > 0 && !prints_urf())
        *count -= 1;
    return 0;
}

int net_mdns_config_get_subtype(std::string_view service_type, unsigned index, const char **name)
{
    unsigned count;
    if (net_mdns_config_get_subtype_count(service_type, &count) != 0 || index >= count)
        return NET_MDNS_NO_SUCH_ITEM;
    *name = find_details(service_type)->subtypes[index];
    return 0;
}

int mdns_get_txt_rdata(std::string_view service_type, std::string *rdata)
{
    const entry *first;
    std::uint32_t count = airprint_mdns_txt_get_entries(std::string{service_type}.c_str(), &first);
    std::span<const entry> entries{first, count};
    if (entries.empty()) {
        dbg_printf("%s:Error! Use default MDNS TXT Records\n", __func__);
        entries = default_entries;
    }
    rdata->clear();
    for (const entry &txt_entry : entries) {
        std::string text;
        int result = net_mdns_config_txt_entry_format(txt_entry, &text);
        if (result == 0) {
            mdns_txt_append(*rdata, text);
        } else if (result != NET_MDNS_TXT_OMIT) {
            rdata->clear();
            return result;
        }
    }
    return 0;
}

}  // namespace

void net_mdns_config(net_mdns_oem_callbacks *callbacks)
{
    for (const char *service_type : {"_ipp._tcp", "_ipps._tcp", "_uscan._tcp", "_uscans._tcp"}) {
        int error = airprint_mdns_txt_add_entries(default_entries, std::size(default_entries),
                                                  service_type);
        if (error)
            dbg_printf("%s: %s add_entries fail!\n", __func__, service_type);
        DBG_ASSERT(!error);
    }
    *callbacks = {net_mdns_config_get_service,    net_mdns_config_get_txt_set_count,
                  net_mdns_config_get_txt_string, net_mdns_config_get_subtype_count,
                  net_mdns_config_get_subtype,    mdns_get_txt_rdata};
}
