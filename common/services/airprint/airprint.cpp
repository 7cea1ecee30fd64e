#include "common/services/airprint/airprint.h"

#include "common/print/toner/consumables.h"
#include "common/services/ipp/attributes/ipp_attr_def.h"
#include "common/services/jobs/values/smjob_config.h"
#include "common/settings/oid/oid_names.h"

namespace {

// Version, 8-bit grey, one copy of each page in the data, three qualities, 600 dpi.
constexpr const char *urf_features[] = {"V1.4", "W8", "CP1", "PQ3-4-5", "RS600"};
constexpr const char *printer_kinds[] = {"document", "envelope", "postcard"};

constexpr std::uint32_t marker_full_percent = 100;

// --- OIDs

int get_marker(oid_t oid, std::uint32_t index, oid_reply &reply)
{
    if (index >= consumable_get_num_consumables())
        return OID_NO_MORE;
    consumable_status_t status = consumable_get_status(index);
    if (status == CONSUMABLE_STATUS_MISSING || status == CONSUMABLE_STATUS_UNKNOWN)
        return OID_SKIP;
    switch (oid) {
    case OID_AIRPRINT_MARKER_COLORS:
        return reply.put("#000000");
    case OID_AIRPRINT_MARKER_NAMES:
        return reply.put("Black Toner");
    case OID_AIRPRINT_MARKER_TYPES:
        return reply.put("toner-cartridge");
    case OID_AIRPRINT_MARKER_HIGH_LEVELS:
        return reply.put(marker_full_percent);
    case OID_AIRPRINT_MARKER_LOW_LEVELS:
        return reply.put(std::uint32_t{consumable_low_percent});
    default:  // OID_AIRPRINT_MARKER_LEVELS
        return reply.put(std::uint32_t{consumable_get_percent_remaining(index)});
    }
}

constexpr oid_callback_entry_t marker(oid_t oid)
{
    return {.oid = oid, .get = get_marker, .values = any_number_of_values};
}

int get_keyword(oid_t oid, std::uint32_t index, oid_reply &reply)
{
    const smjob_keywords &scaling = smjob_oem_config(SMJOB_TYPE_PRINT).print_scaling;
    std::span<const char *const> keywords;  // none for the versions of PDF, which isn't printed
    if (oid == OID_AIRPRINT_URF_SUPPORTED)
        keywords = urf_features;
    else if (oid == OID_AIRPRINT_PRINTER_KIND)
        keywords = printer_kinds;
    else if (oid == OID_AIRPRINT_PRINT_SCALING_SUPPORTED)
        keywords = scaling.supported;
    else if (oid == OID_AIRPRINT_PRINT_SCALING_DEFAULT)
        keywords = {&scaling.preset, 1};
    return index < keywords.size() ? reply.put(keywords[index]) : OID_NO_MORE;
}

constexpr oid_callback_entry_t keywords(oid_t oid)
{
    return {.oid = oid, .get = get_keyword, .values = any_number_of_values};
}

int get_preferred_landscape(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::uint32_t{SMJOB_ORIENTATION_LANDSCAPE});
}

// The site's front page, which has AirPrint's settings.
int get_config_url(oid_t, std::uint32_t, oid_reply &reply)
{
    std::string url = oid_text(OID_SM_PRINTER_URL);
    return url.empty() ? OID_ERROR : reply.put(url);
}

constexpr oid_callback_entry_t airprint_oids[] = {
    marker(OID_AIRPRINT_MARKER_COLORS),
    marker(OID_AIRPRINT_MARKER_HIGH_LEVELS),
    marker(OID_AIRPRINT_MARKER_LEVELS),
    marker(OID_AIRPRINT_MARKER_LOW_LEVELS),
    marker(OID_AIRPRINT_MARKER_NAMES),
    marker(OID_AIRPRINT_MARKER_TYPES),
    keywords(OID_AIRPRINT_PDF_VERSIONS_SUPPORTED),
    keywords(OID_AIRPRINT_PRINT_SCALING_DEFAULT),
    keywords(OID_AIRPRINT_PRINT_SCALING_SUPPORTED),
    keywords(OID_AIRPRINT_PRINTER_KIND),
    keywords(OID_AIRPRINT_URF_SUPPORTED),
    {OID_AIRPRINT_LANDSCAPE_ORIENTATION_REQUESTED_PREFERRED, get_preferred_landscape},
    {OID_NETWORK_AIRPRINT_CONFIG_URL, get_config_url},
};

// --- IPP attributes

void add_pwg_raster_types(const ipp_req_ctxt_t &, ipp_attr_grps &out)
{
    for (const char *type : {"black_1", "sgray_8"})
        out.add_text(ipp_tag::KEYWORD, type);
}

constexpr ipp_attr_def airprint_attrs[] = {
    {"pwg-raster-document-resolution-supported",
     {ipp_tag::RESOLUTION, OID_SM_PRINTER_RESOLUTION_SUPPORTED}},
    {"pwg-raster-document-type-supported", add_pwg_raster_types},
};

}  // namespace

void airprint_init()
{
    oid_register(airprint_oids);
    ipp_attr_funcs_register({"AirPrint", airprint_attrs});
}
