/*
 * Holds the table of printer attributes and the functions behind those rows that aren't a plain
 * OID. ipp_printer_attrs_register hands the table to the registry at start-up; later the registry
 * picks rows for a request and calls their functions, which add values to an attribute whose name
 * is already written. A function that adds nothing makes its attribute disappear from the
 * response. ipp_get_printer_uuid also serves the job attributes, which derive a job's UUID from
 * the printer's.
 */
#include "common/services/ipp/attributes/ipp_printer_attrs.h"

#include "common/services/ipp/attributes/ipp_attr_def.h"
#include "common/services/ipp/attributes/ipp_media_attrs.h"
#include "common/services/ipp/ipp_uri.h"
#include "common/settings/oid/oid_names.h"

namespace {

using enum ipp_tag;
using request = const ipp_req_ctxt_t &;

// --- three attributes with a value for each URI. USB has no TLS.

void ipp_printer_uri_supported(request req, ipp_attr_grps &out)
{
    // Each value here belongs with the value at the same position in uri-authentication-supported
    // and uri-security-supported, so the three functions must test the same condition and add in
    // the same order. Over the network that gives ipp, none, none and then ipps, none, tls;
    // otherwise just the first set.
    ipp_add_uri(req, ipp_scheme::ipp, ipp_printer_path(req), out);
    if (req.is_network)
        ipp_add_uri(req, ipp_scheme::ipps, ipp_printer_path(req), out);
}

void ipp_uri_authentication_supported(request req, ipp_attr_grps &out)
{
    out.add_text(KEYWORD, "none");
    // The repeated value is for the ipps URI; dropping it as a duplicate would leave this list one
    // shorter than the URIs.
    if (req.is_network)
        out.add_text(KEYWORD, "none");
}

void ipp_get_uri_security_supported(request req, ipp_attr_grps &out)
{
    out.add_text(KEYWORD, "none");
    // Pairs with ipps, the second URI.
    if (req.is_network)
        out.add_text(KEYWORD, "tls");
}

// --- pages and pictures of the printer's site

void ipp_printer_more_info(request req, ipp_attr_grps &out)
{
    // The scheme is http whatever the connection, while the icons below take theirs from the
    // request.
    ipp_add_uri(req, ipp_scheme::http, "/index.html?tab=airprint", out);
}

void ipp_printer_supply_info_uri(request req, ipp_attr_grps &out)
{
    ipp_add_uri(req, ipp_scheme::http, "/printer_status.html", out);
}

void ipp_printer_icons(request req, ipp_attr_grps &out)
{
    char path[128];
    // The OID gives paths, and each is made into a URI for this request. The first read that
    // doesn't return 0 ends the list, so OID_SKIP ends it too, unlike in ipp_add_oid_values.
    for (std::uint32_t i = 0; oid_get_string(OID_SM_PRINTER_ICONS, i, path, sizeof path) == 0; ++i)
        ipp_add_uri(req, ipp_get_http_scheme(req), path, out);
}

// --- other values that are computed

void ipp_printer_uuid(request, ipp_attr_grps &out)
{
    char urn[ipp_uuid_urn_size];
    // Adding nothing on failure keeps a bare "urn:uuid:" out of the response.
    if (ipp_get_printer_uuid(urn))
        out.add_text(URI, urn);
}

// The key of the firmware's version in an IEEE 1284 device id.
void firmware_name(request, ipp_attr_grps &out)
{
    out.add_text(NAME_WITHOUT_LANGUAGE, "FWVER");
}

void ipp_copies_supported(request req, ipp_attr_grps &out)
{
    // Fax-out offers one copy, given as the range 1 to 1 so that the attribute has a range for
    // both services. A fax-out request selects no groups, so that branch runs only when
    // copies-supported is named.
    if (is_ipp_print(req))
        ipp_add_oid_values(OID_SM_COPIES_SUPPORTED, RANGE_OF_INTEGER, out);
    else
        out.add_range(1, 1);
}

void ipp_pages_per_minute_color(request, ipp_attr_grps &out)
{
    constexpr std::uint32_t color_pages_per_minute = 2;
    char mode[32];
    // The string_view makes this compare characters; mode == "color" would compare addresses. With
    // another default mode, or when the read fails, no value is added and the attribute is left
    // out.
    if (oid_get_string(OID_SM_PRINT_COLOR_MODE_DEFAULT, 0, mode, sizeof mode) == 0 &&
        std::string_view{mode} == "color")
        out.add_number(INTEGER, color_pages_per_minute);
}

void ipp_features_supported(request req, ipp_attr_grps &out)
{
    out.add_text(KEYWORD, "airprint-1.8");
    // A fax-out response thus has two keywords, airprint-1.8 and faxout, and a print response just
    // the first.
    if (is_ipp_fax(req))
        out.add_text(KEYWORD, "faxout");
}

void ipp_mopria_certified(request, ipp_attr_grps &out)
{
    out.add_text(TEXT_WITHOUT_LANGUAGE, "2.0");
}

// A tag with one OID serves print and fax-out alike, a second OID is the one for fax-out, and a
// bare function computes the values. So queued-job-count reads a different OID for each service,
// and printer-state exists only for print. A row without a group is ipp_printer_description;
// ipp_named_only rows such as mopria-certified are missing even from "all". The tag labels a value
// but doesn't decide how it is read: the firmware version goes out from one OID both as text and
// as octets. Names must be unique here, since the registry keeps the first.
constexpr ipp_attr_def printer_attrs[] = {
    {"charset-configured", {CHARSET, OID_SM_CHARSET_CONFIGURED}},
    {"printer-uri-supported", ipp_printer_uri_supported},
    {"printer-supply-info-uri", ipp_printer_supply_info_uri},
    {"printer-more-info", ipp_printer_more_info},
    {"marker-colors", {NAME_WITHOUT_LANGUAGE, OID_AIRPRINT_MARKER_COLORS}},
    {"marker-high-levels", {INTEGER, OID_AIRPRINT_MARKER_HIGH_LEVELS}},
    {"marker-levels", {INTEGER, OID_AIRPRINT_MARKER_LEVELS}},
    {"marker-low-levels", {INTEGER, OID_AIRPRINT_MARKER_LOW_LEVELS}},
    {"marker-names", {NAME_WITHOUT_LANGUAGE, OID_AIRPRINT_MARKER_NAMES}},
    {"marker-types", {KEYWORD, OID_AIRPRINT_MARKER_TYPES}},
    {"pdf-versions-supported", {KEYWORD, OID_AIRPRINT_PDF_VERSIONS_SUPPORTED}},
    {"print-scaling-default", {KEYWORD, OID_AIRPRINT_PRINT_SCALING_DEFAULT}},
    {"print-scaling-supported", {KEYWORD, OID_AIRPRINT_PRINT_SCALING_SUPPORTED}},
    {"printer-kind", {KEYWORD, OID_AIRPRINT_PRINTER_KIND}},
    {"urf-supported", {KEYWORD, OID_AIRPRINT_URF_SUPPORTED}},
    {"printer-firmware-name", firmware_name},
    {"printer-firmware-string-version", {TEXT_WITHOUT_LANGUAGE, OID_PLATFORM_FW_VERSION}},
    {"printer-firmware-version", {OCTET_STRING, OID_PLATFORM_FW_VERSION}},
    {"landscape-orientation-requested-preferred",
     {ENUM, OID_AIRPRINT_LANDSCAPE_ORIENTATION_REQUESTED_PREFERRED}},
    {"printer-name", {NAME_WITHOUT_LANGUAGE, OID_SM_PRINTER_NAME}},
    {"color-supported", {BOOLEAN, OID_PRINT_HAVE_COLOR}},
    {"print-color-mode-default", {KEYWORD, OID_SM_PRINT_COLOR_MODE_DEFAULT}},
    {"print-color-mode-supported", {KEYWORD, OID_SM_PRINT_COLOR_MODE_SUPPORTED}},
    {"printer-state", {ENUM, OID_SM_PRINTER_STATE, OID_INVALID}},
    {"printer-state-reasons", {KEYWORD, OID_SM_PRINTER_STATE_REASONS, OID_INVALID}},
    {"ipp-versions-supported", {KEYWORD, OID_SM_IPP_VERSIONS_SUPPORTED}},
    {"charset-supported", {CHARSET, OID_SM_CHARSET_SUPPORTED}},
    {"natural-language-configured", {NATURAL_LANGUAGE, OID_SM_NATURAL_LANGUAGE_CONFIGURED}},
    {"generated-natural-language-supported",
     {NATURAL_LANGUAGE, OID_SM_GENERATED_NATURAL_LANGUAGE_SUPPORTED}},
    {"document-format-default",
     {MIME_MEDIA_TYPE, OID_SM_DOCUMENT_FORMAT_DEFAULT, OID_SM_FAXOUT_DOCUMENT_FORMAT_DEFAULT}},
    {"document-format-supported",
     {MIME_MEDIA_TYPE, OID_SM_DOCUMENT_FORMAT_SUPPORTED, OID_SM_FAXOUT_DOCUMENT_FORMAT_SUPPORTED}},
    {"job-creation-attributes-supported", {KEYWORD, OID_SM_JOB_CREATION_ATTRIBUTES_SUPPORTED}},
    {"printer-make-and-model", {TEXT_WITHOUT_LANGUAGE, OID_SM_PRINTER_NAME}},
    {"printer-location", {TEXT_WITHOUT_LANGUAGE, OID_VENDOR_DEVICE_LOCATION}},
    {"printer-info", {TEXT_WITHOUT_LANGUAGE, OID_PLATFORM_PRINT_NAME_STRING}},
    {"printer-device-id", {TEXT_WITHOUT_LANGUAGE, OID_PLATFORM_1284_STRING}},
    {"printer-dns-sd-name", {NAME_WITHOUT_LANGUAGE, OID_NETWORK_BONJOUR_SERVICE_NAME_WITH_PREFIX}},
    {"compression-supported", {KEYWORD, OID_SM_COMPRESSION_SUPPORTED}},
    {"copies-default", {INTEGER, OID_SM_COPIES_DEFAULT}, ipp_job_template},
    {"sides-default", {KEYWORD, OID_SM_SIDES_DEFAULT}, ipp_job_template},
    {"sides-supported", {KEYWORD, OID_SM_SIDES_SUPPORTED}, ipp_job_template},
    {"orientation-requested-default",
     {ENUM, OID_SM_ORIENTATION_REQUESTED_DEFAULT},
     ipp_job_template},
    {"orientation-requested-supported",
     {ENUM, OID_SM_ORIENTATION_REQUESTED_SUPPORTED},
     ipp_job_template},
    {"media-type-supported", {KEYWORD, OID_SM_MEDIA_TYPE_SUPPORTED}},
    {"media-source-supported", {KEYWORD, OID_SM_MEDIA_SOURCE_SUPPORTED}},
    {"print-quality-default", {ENUM, OID_SM_PRINT_QUALITY_DEFAULT}, ipp_job_template},
    {"print-quality-supported", {ENUM, OID_SM_PRINT_QUALITY_SUPPORTED}, ipp_job_template},
    {"media-left-margin-supported", {INTEGER, OID_SM_MEDIA_LEFT_MARGIN}},
    {"media-right-margin-supported", {INTEGER, OID_SM_MEDIA_RIGHT_MARGIN}},
    {"media-top-margin-supported", {INTEGER, OID_SM_MEDIA_TOP_MARGIN}},
    {"media-bottom-margin-supported", {INTEGER, OID_SM_MEDIA_BOTTOM_MARGIN}},
    {"output-bin-default", {KEYWORD, OID_SM_OUTPUT_BIN_DEFAULT}},
    {"output-bin-supported", {KEYWORD, OID_SM_OUTPUT_BIN_SUPPORTED}, ipp_job_template},
    {"identify-actions-default", {KEYWORD, OID_SM_IDENTIFY_ACTIONS_DEFAULT}},
    {"identify-actions-supported", {KEYWORD, OID_SM_IDENTIFY_ACTIONS_SUPPORTED}},
    {"operations-supported",
     {ENUM, OID_SM_OPERATIONS_SUPPORTED, OID_SM_FAXOUT_OPERATIONS_SUPPORTED}},
    {"printer-up-time", {INTEGER, OID_SM_PRINTER_UP_TIME}},
    {"pdl-override-supported", {KEYWORD, OID_SM_PDL_OVERRIDE_SUPPORTED}},
    {"job-hold-until-default", {KEYWORD, OID_SM_JOB_HOLD_UNTIL_DEFAULT}, ipp_job_template},
    {"job-hold-until-supported", {KEYWORD, OID_SM_JOB_HOLD_UNTIL_SUPPORTED}, ipp_job_template},
    {"multiple-operation-time-out", {INTEGER, OID_SM_MULTIPLE_OPERATION_TIME_OUT}},
    {"pages-per-minute", {INTEGER, OID_SM_PAGES_PER_MINUTE}},
    {"multiple-document-jobs-supported", {BOOLEAN, OID_SM_MULTIPLE_DOCUMENT_JOBS_SUPPORTED}},
    {"finishings-default", {ENUM, OID_SM_FINISHINGS_DEFAULT}, ipp_job_template},
    {"finishings-supported", {ENUM, OID_SM_FINISHINGS_SUPPORTED}, ipp_job_template},
    {"page-ranges-supported", {BOOLEAN, OID_SM_PAGE_RANGES_SUPPORTED}, ipp_job_template},
    {"number-up-default", {INTEGER, OID_SM_NUMBER_UP_DEFAULT}, ipp_job_template},
    {"number-up-supported", {INTEGER, OID_SM_NUMBER_UP_SUPPORTED}, ipp_job_template},
    {"printer-uuid", ipp_printer_uuid},
    {"printer-icons", ipp_printer_icons},
    {"print-content-optimize-default", {KEYWORD, OID_SM_PRINT_CONTENT_OPTIMIZE_DEFAULT}},
    {"print-content-optimize-supported", {KEYWORD, OID_SM_PRINT_CONTENT_OPTIMIZE_SUPPORTED}},
    {"printer-geo-location", {URI, OID_SM_PRINTER_GEO_LOCATION}},
    {"printer-is-accepting-jobs",
     {BOOLEAN, OID_SM_PRINTER_IS_ACCEPTING_JOBS, OID_SM_FAXOUT_IS_ACCEPTING_JOBS}},
    {"queued-job-count", {INTEGER, OID_SM_QUEUED_JOB_COUNT, OID_SM_FAXOUT_QUEUED_JOB_COUNT}},
    {"copies-supported", ipp_copies_supported, ipp_job_template},
    {"printer-resolution-default",
     {RESOLUTION, OID_SM_PRINTER_RESOLUTION_DEFAULT, OID_SM_FAXOUT_RESOLUTION_DEFAULT}},
    {"printer-resolution-supported",
     {RESOLUTION, OID_SM_PRINTER_RESOLUTION_SUPPORTED, OID_SM_FAXOUT_RESOLUTION_SUPPORTED}},
    {"pages-per-minute-color", ipp_pages_per_minute_color},
    {"uri-authentication-supported", ipp_uri_authentication_supported},
    {"media-supported", ipp_media_supported, ipp_job_template},
    {"media-col-supported", {KEYWORD, OID_SM_MEDIA_COL_SUPPORTED}, ipp_job_template},
    {"media-ready", {KEYWORD, OID_SM_MEDIA_DEFAULT}, ipp_job_template},
    {"media-default", {KEYWORD, OID_SM_MEDIA_DEFAULT}, ipp_job_template},
    {"media-col-ready", ipp_media_col_ready},
    {"media-col-default", ipp_media_col_default},
    {"media-col-database", ipp_media_col_database, ipp_named_only},
    {"media-size-supported", ipp_media_size_supported},
    {"ipp-features-supported", ipp_features_supported},
    {"mopria-certified", ipp_mopria_certified, ipp_named_only},
    {"printer-input-tray", ipp_printer_input_tray},
    {"printer-output-tray", ipp_printer_output_tray},
    {"uri-security-supported", ipp_get_uri_security_supported},
};

}  // namespace

void ipp_printer_attrs_register()
{
    // The registry copies this struct but keeps pointers into printer_attrs, so the table must
    // stay in static storage. The name is for log messages, and without a third member there are
    // no replacements. Called after ipp_insert_registered_lists, this would leave the rows out of
    // the registry.
    ipp_attr_funcs_register({"RFC 2911", printer_attrs});
}

// The URN is complete only after true; after false the array may hold just the prefix, so callers
// must not use it. Taking the array by reference lets sizeof give its real size.
bool ipp_get_printer_uuid(char (&urn)[ipp_uuid_urn_size])
{
    int length = dbg_sprintf(urn, "urn:uuid:");
    // The prefix has 9 characters, so the UUID starts at index 9, over the terminator, and has the
    // remaining ipp_uuid_urn_size - 9 bytes as its room.
    return oid_get_string(OID_PLATFORM_UUID, 0, urn + length, sizeof urn - length) == 0;
}
