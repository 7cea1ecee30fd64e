/*
 * Publishes the print job values and the printer's state as OIDs through one constant table, which
 * smjob_oids_init registers. Small templates make the rows: each turns a getter, a number, an
 * array or a member of a record into a callback without captures, because everything it needs is a
 * template argument. When an OID is read, its callback fetches the value at that moment, and an
 * overload of put, chosen by the value's type, writes it to the reply as text, number or bytes.
 * Getters that return a result code go through answer, which translates that code for the OID
 * layer. Only the default paper size can also be written.
 */
#include "common/services/jobs/values/smjob_oids.h"

#include <iterator>
#include <tuple>

#include "common/base/bytes/byte_writer.h"
#include "common/base/debug/dbg.h"
#include "common/network/interface/net_iface.h"
#include "common/services/ipp/message/ipp_const.h"
#include "common/services/jobs/smjob.h"
#include "common/services/jobs/values/smjob_config.h"
#include "common/services/jobs/values/smjob_media.h"
#include "common/services/jobs/values/smjob_printer_state.h"
#include "common/services/jobs/values/smjob_values.h"
#include "common/settings/oid/oid_names.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/kernel.h"

namespace {

// --- values that never change

constexpr const char *utf_8[] = {"utf-8"};
constexpr const char *english[] = {"en"};
// Clients pick the protocol version of their requests from this list, so it has to match what the
// IPP service accepts.
constexpr const char *ipp_versions[] = {"1.0", "1.1", "2.0"};
constexpr const char *identify_actions[] = {"display"};
// In IPP this keyword promises only a try: the printer attempts to let job attributes win over
// what the document data says, without a guarantee.
constexpr const char *pdl_override[] = {"attempted"};
// Serves as both the default and the whole list of supported values, so a client can't ask for a
// job to be held.
constexpr const char *no_hold[] = {"no-hold"};
// A client may send these attributes when it creates a job. A name that is added here is announced
// at once, whether or not the job code handles it.
constexpr const char *job_creation_attributes[] = {
    "copies",
    "finishings",
    "ipp-attribute-fidelity",
    "job-name",
    "media",
    "media-col",
    "orientation-requested",
    "output-bin",
    "print-color-mode",
    "print-content-optimize",
    "print-quality",
    "print-scaling",
    "printer-resolution",
    "sides",
};
constexpr const char *media_col_members[] = {
    "media-bottom-margin", "media-left-margin", "media-right-margin", "media-size",
    "media-source",        "media-top-margin",  "media-type",
};
// These go out as their numeric operation codes, since put converts enums to numbers. Clients take
// the list as the requests they may send, so keep it in step with the IPP service.
constexpr ipp_operation operations[] = {
    ipp_operation::PRINT_JOB,     ipp_operation::VALIDATE_JOB,     ipp_operation::CREATE_JOB,
    ipp_operation::SEND_DOCUMENT, ipp_operation::CANCEL_JOB,       ipp_operation::GET_JOB_ATTR,
    ipp_operation::GET_JOBS,      ipp_operation::GET_PRINTER_ATTR, ipp_operation::IDENTIFY_PRINTER,
};

// --- answers

int put(oid_reply &reply, const char *text)
{
    // The view's length comes from the terminating NUL, so `text` must not be null.
    return reply.put(std::string_view{text});
}

// Takes integers, bools and enums alike and widens them to 32 bits: true is stored as 1,
// SMJOB_PRINTER_STOPPED as 5. Pointers don't meet the constraint, so texts, char arrays included,
// still reach the overload above.
template <typename Number>
    requires std::is_integral_v<Number> || std::is_enum_v<Number>
int put(oid_reply &reply, Number number)
{
    return reply.put(static_cast<std::uint32_t>(number));
}

// Resolutions and ranges are given as IPP encodes them.
int put(oid_reply &reply, const smjob_resolution_t &resolution)
{
    // Two big-endian 32-bit numbers and one byte for the unit make 9 bytes. For 300 x 300 the
    // first eight are 00 00 01 2C 00 00 01 2C.
    std::uint8_t bytes[9];
    byte_writer out{bytes};
    out.be32(resolution.x);
    out.be32(resolution.y);
    out.u8(resolution.units);
    return reply.put(std::as_bytes(out.written()));
}

// Written by hand because a range has two values, while answer has room for only one. The lower
// bound must come first: a range from 1 to 99 becomes 00 00 00 01 00 00 00 63.
int get_copies_supported(oid_t, std::uint32_t, oid_reply &reply)
{
    std::uint8_t bytes[8];
    byte_writer out{bytes};
    out.be32(smjob_oem_config().fewest_copies);
    out.be32(smjob_oem_config().most_copies);
    return reply.put(std::as_bytes(out.written()));
}

// Runs a getter with the given arguments, and a place for its value behind them.
template <typename... Parameters>
int answer(oid_reply &reply, int (*get)(Parameters...), auto... arguments)
{
    using pointer = std::tuple_element_t<sizeof...(Parameters) - 1, std::tuple<Parameters...>>;
    // The type is taken from the getter's last parameter without its pointer: `const char **`
    // gives a `const char *`, and thereby the text overload of put. The value starts
    // uninitialised, so it may be read only after SMJOB_OK.
    std::remove_pointer_t<pointer> value;
    int result = get(arguments..., &value);
    // The end of a list must stay distinct from a failure. Whoever reads index after index stops
    // normally at OID_NO_MORE, while an attribute that doesn't apply gives OID_ERROR.
    if (result != SMJOB_OK)
        return result == SMJOB_INDEX_END ? OID_NO_MORE : OID_ERROR;
    return put(reply, value);
}

// --- kinds of rows

// Gives what the function returns.
template <auto get>
constexpr oid_callback_entry_t single(oid_t oid)
{
    // The function runs at each read, so the answer follows the current state. The index isn't
    // used, and the members of the entry that aren't named here keep their defaults.
    return {oid, [](oid_t, std::uint32_t, oid_reply &reply) { return put(reply, get()); }};
}

// Flags work too, as the template parameter converts them: number<true> answers 1 and
// number<false> answers 0.
template <std::uint32_t value>
constexpr oid_callback_entry_t number(oid_t oid)
{
    return {oid, [](oid_t, std::uint32_t, oid_reply &reply) { return put(reply, value); }};
}

// The array is bound by reference as a template argument, which requires static storage. That's
// why the lists above stand at namespace scope.
template <const auto &values>
constexpr oid_callback_entry_t list(oid_t oid)
{
    // The callback doesn't compare the index with the array's length, so it relies on the count in
    // `values`: an array of three has the valid indexes 0 to 2.
    return {.oid = oid,
            .get = [](oid_t, std::uint32_t i, oid_reply &reply) { return put(reply, values[i]); },
            .values = std::size(values)};
}

// Reads the member from the record at each request. The member's type decides whether the answer
// is a text or a number.
template <const auto &record, auto member>
constexpr oid_callback_entry_t field(oid_t oid)
{
    return {oid, [](oid_t, std::uint32_t, oid_reply &reply) { return put(reply, record.*member); }};
}

// The getter's only value, mostly what holds when a job doesn't choose. `type` is for getters that
// ask for the kind of job.
template <auto get, smjob_type_t... type>
constexpr oid_callback_entry_t preset(oid_t oid)
{
    // The pack is empty or holds one job type. smjob_get_default_copies is thus called with just
    // the place for the value, and smjob_get_default_sides with `print` before it.
    return {oid,
            [](oid_t, std::uint32_t, oid_reply &reply) { return answer(reply, get, type...); }};
}

// All values that the getter has, by index.
template <auto get, smjob_type_t... type>
constexpr oid_callback_entry_t supported(oid_t oid)
{
    // The arguments follow the order of the "supported" getters: job type if any, index, then the
    // place for the value. The getter itself ends the list, so with three values the indexes 0 to
    // 2 succeed and 3 gives OID_NO_MORE.
    auto get_value = [](oid_t, std::uint32_t index, oid_reply &reply) {
        return answer(reply, get, type..., index);
    };
    return {.oid = oid, .get = get_value, .values = any_number_of_values};
}

// One value for each supported paper size.
template <auto get>
constexpr oid_callback_entry_t per_media(oid_t oid)
{
    // All rows of this kind walk the same list of sizes, so equal indexes belong together: the
    // width at index 3 is that of the name at index 3. `size` is read only if the index exists.
    auto get_value = [](oid_t, std::uint32_t index, oid_reply &reply) {
        smjob_media_size size;
        bool exists = smjob_get_supported_media_size(index, &size) == SMJOB_OK;
        return exists ? put(reply, get(size)) : OID_NO_MORE;
    };
    return {.oid = oid, .get = get_value, .values = any_number_of_values};
}

// --- media

// clang-format off
const char *name_of(const smjob_media_size &size) { return size.name; }
// The unit stays hundredths of a millimetre, so a width of 215.9 mm is published as 21590.
std::uint32_t width_of(const smjob_media_size &size) { return size.width; }
std::uint32_t height_of(const smjob_media_size &size) { return size.height; }
// One margin holds for all four edges and all sizes. The unused parameter is there because
// per_media passes the size to each function.
std::uint32_t margin_of(const smjob_media_size &) { return smjob_oem_config().margin; }
const char *source_of(const smjob_media_size &) { return smjob_oem_config().media_source; }
const char *type_of(const smjob_media_size &) { return smjob_oem_config().media_type; }
bool is_two_sided(const smjob_media_size &) { return false; }
// clang-format on

int get_default_media(oid_t, std::uint32_t, oid_reply &reply)
{
    return put(reply, smjob_get_default_media_name());
}

// Writes through to the print settings' own default, so later reads of either show the new size.
// An unsupported name is refused with OID_ERROR.
int set_default_media(oid_t, std::uint32_t, const oid_value &value)
{
    return smjob_set_default_media_size(value.text) == SMJOB_OK ? 0 : OID_ERROR;
}

const char *media_source()
{
    return smjob_oem_config().media_source;
}

// --- the printer

int get_make_and_model(oid_t, std::uint32_t, oid_reply &reply)
{
    // Serves two OIDs, the printer's name and its make and model, which therefore read the same.
    const char *make, *model;
    plat_get_manufacturer(&make);
    plat_get_model_name(&model);
    char text[128];
    dbg_snprintf(text, sizeof text, "%s %s", make, model);
    return put(reply, text);
}

int get_note(oid_t, std::uint32_t, oid_reply &reply)
{
    char location[SMJOB_MAX_NAME_LEN];
    // The note is the device location from the settings. A failed read passes its own code on,
    // instead of becoming OID_ERROR as in get_url.
    int result = oid_get_string(OID_VENDOR_DEVICE_LOCATION, 0, location, sizeof location);
    return result == 0 ? put(reply, location) : result;
}

int get_url(oid_t, std::uint32_t, oid_reply &reply)
{
    const unsigned interface = net_iface_main_index();
    char url[64];
    bool has_ipv4;
    net_iface_get_ipv4_configured(interface, &has_ipv4);
    // The IPv6 address is used only if no IPv4 address is configured and the call delivers a text
    // that isn't empty. In all other cases the IPv4 URL decides, and its failure is what the
    // reader gets.
    if (!has_ipv4 && net_iface_get_ipv6_device_url(interface, url, sizeof url) == 0 && *url)
        return put(reply, url);
    int result = net_iface_get_ipv4_device_url(interface, url, sizeof url);
    return result == 0 ? put(reply, url) : OID_ERROR;
}

// IPP counts it from 1.
std::uint32_t up_time_s()
{
    // The division drops the started second: with 100 ticks per second, 250 ticks give 2 + 1 = 3,
    // and the first second after the start gives 1.
    return tx_time_get() / TX_TICKS_PER_SECOND + 1;
}

// Asks for print jobs only, so active scans and faxes don't count.
std::uint32_t queued_job_count()
{
    return smjob_get_active_job_count(SMJOB_TYPE_PRINT);
}

std::uint32_t pages_per_minute()
{
    return smjob_oem_config().pages_per_minute;
}

constexpr smjob_type_t print = SMJOB_TYPE_PRINT;
// These references are shorter names for the template arguments of field. They are constant, but
// they don't copy the tray records, so a read sees what the record holds then.
constexpr const smjob_input_tray &input = smjob_oem_input_tray;
constexpr const smjob_output_tray &output = smjob_oem_output_tray;

// Where an attribute has both a preset and a supported row, both getters read the same
// smjob_choices, so the two fail together if that list is empty. Getters that ask for a job type
// get `print`, as these OIDs describe the print service. A row without a helper names its getter
// and, if the value can be written, its setter.
constexpr oid_callback_entry_t sm_oids[] = {
    // The printer
    {OID_SM_PRINTER_NAME, get_make_and_model},
    {OID_SM_MAKE_AND_MODEL, get_make_and_model},
    {OID_SM_PRINTER_NOTE, get_note},
    {OID_SM_PRINTER_URL, get_url},
    preset<smjob_get_geo_location, print>(OID_SM_PRINTER_GEO_LOCATION),
    supported<smjob_get_printer_icon, print>(OID_SM_PRINTER_ICONS),
    single<pages_per_minute>(OID_SM_PAGES_PER_MINUTE),
    number<true>(OID_SM_URF_SUPPORT),

    // Its state
    single<smjob_get_printer_state>(OID_SM_PRINTER_STATE),
    supported<smjob_get_printer_state_reason>(OID_SM_PRINTER_STATE_REASONS),
    single<up_time_s>(OID_SM_PRINTER_UP_TIME),
    single<smjob_job_slot_available>(OID_SM_PRINTER_IS_ACCEPTING_JOBS),
    single<queued_job_count>(OID_SM_QUEUED_JOB_COUNT),

    // The protocol
    list<utf_8>(OID_SM_CHARSET_CONFIGURED),
    list<utf_8>(OID_SM_CHARSET_SUPPORTED),
    list<english>(OID_SM_NATURAL_LANGUAGE_CONFIGURED),
    list<english>(OID_SM_GENERATED_NATURAL_LANGUAGE_SUPPORTED),
    list<ipp_versions>(OID_SM_IPP_VERSIONS_SUPPORTED),
    list<operations>(OID_SM_OPERATIONS_SUPPORTED),
    list<identify_actions>(OID_SM_IDENTIFY_ACTIONS_DEFAULT),
    list<identify_actions>(OID_SM_IDENTIFY_ACTIONS_SUPPORTED),
    list<pdl_override>(OID_SM_PDL_OVERRIDE_SUPPORTED),
    list<job_creation_attributes>(OID_SM_JOB_CREATION_ATTRIBUTES_SUPPORTED),
    number<smjob_multiple_operation_timeout_s>(OID_SM_MULTIPLE_OPERATION_TIME_OUT),
    number<false>(OID_SM_MULTIPLE_DOCUMENT_JOBS_SUPPORTED),

    // Jobs and documents
    supported<smjob_get_supported_compression, print>(OID_SM_COMPRESSION_SUPPORTED),
    preset<smjob_get_default_format, print>(OID_SM_DOCUMENT_FORMAT_DEFAULT),
    supported<smjob_get_supported_format, print>(OID_SM_DOCUMENT_FORMAT_SUPPORTED),
    preset<smjob_get_default_copies>(OID_SM_COPIES_DEFAULT),
    {OID_SM_COPIES_SUPPORTED, get_copies_supported},
    preset<smjob_get_default_orientation, print>(OID_SM_ORIENTATION_REQUESTED_DEFAULT),
    supported<smjob_get_supported_orientation, print>(OID_SM_ORIENTATION_REQUESTED_SUPPORTED),
    preset<smjob_get_default_quality>(OID_SM_PRINT_QUALITY_DEFAULT),
    supported<smjob_get_supported_quality>(OID_SM_PRINT_QUALITY_SUPPORTED),
    preset<smjob_get_default_sides, print>(OID_SM_SIDES_DEFAULT),
    supported<smjob_get_supported_sides, print>(OID_SM_SIDES_SUPPORTED),
    preset<smjob_get_default_resolution, print>(OID_SM_PRINTER_RESOLUTION_DEFAULT),
    supported<smjob_get_supported_resolution, print>(OID_SM_PRINTER_RESOLUTION_SUPPORTED),
    // The fax-out service gives the resolution of print jobs.
    preset<smjob_get_default_resolution, print>(OID_SM_FAXOUT_RESOLUTION_DEFAULT),
    supported<smjob_get_supported_resolution, print>(OID_SM_FAXOUT_RESOLUTION_SUPPORTED),
    preset<smjob_get_default_finishings, print>(OID_SM_FINISHINGS_DEFAULT),
    supported<smjob_get_supported_finishings, print>(OID_SM_FINISHINGS_SUPPORTED),
    preset<smjob_get_default_color_mode, print>(OID_SM_PRINT_COLOR_MODE_DEFAULT),
    supported<smjob_get_supported_color_mode, print>(OID_SM_PRINT_COLOR_MODE_SUPPORTED),
    preset<smjob_get_default_output_bin, print>(OID_SM_OUTPUT_BIN_DEFAULT),
    supported<smjob_get_supported_output_bin, print>(OID_SM_OUTPUT_BIN_SUPPORTED),
    preset<smjob_get_default_print_content_optimize, print>(OID_SM_PRINT_CONTENT_OPTIMIZE_DEFAULT),
    supported<smjob_get_supported_print_content_optimize, print>(
        OID_SM_PRINT_CONTENT_OPTIMIZE_SUPPORTED),
    list<no_hold>(OID_SM_JOB_HOLD_UNTIL_DEFAULT),
    list<no_hold>(OID_SM_JOB_HOLD_UNTIL_SUPPORTED),
    number<false>(OID_SM_PAGE_RANGES_SUPPORTED),
    number<1>(OID_SM_NUMBER_UP_DEFAULT),
    number<1>(OID_SM_NUMBER_UP_SUPPORTED),

    // Media
    {OID_SM_MEDIA_DEFAULT, get_default_media, set_default_media},
    per_media<name_of>(OID_SM_MEDIA_SUPPORTED),
    per_media<width_of>(OID_SM_MEDIA_X_DIMENSION),
    per_media<height_of>(OID_SM_MEDIA_Y_DIMENSION),
    per_media<margin_of>(OID_SM_MEDIA_LEFT_MARGIN),
    per_media<margin_of>(OID_SM_MEDIA_RIGHT_MARGIN),
    per_media<margin_of>(OID_SM_MEDIA_TOP_MARGIN),
    per_media<margin_of>(OID_SM_MEDIA_BOTTOM_MARGIN),
    per_media<source_of>(OID_SM_MEDIA_SOURCE),
    per_media<type_of>(OID_SM_MEDIA_TYPE),
    per_media<is_two_sided>(OID_SM_DUPLEX_SUPPORTED),
    supported<smjob_get_supported_media_type_name>(OID_SM_MEDIA_TYPE_SUPPORTED),
    single<media_source>(OID_SM_MEDIA_SOURCE_SUPPORTED),
    list<media_col_members>(OID_SM_MEDIA_COL_SUPPORTED),

    // Trays
    number<1>(OID_SM_NUMBER_OF_TRAYS),
    number<1>(OID_SM_NUMBER_OF_INPUT_TRAYS),
    field<input, &smjob_input_tray::type>(OID_SM_INPUT_TRAY_TYPE),
    field<input, &smjob_input_tray::max_capacity>(OID_SM_INPUT_TRAY_MAX_CAPACITY),
    field<input, &smjob_input_tray::level>(OID_SM_INPUT_TRAY_LEVEL),
    field<input, &smjob_input_tray::unit>(OID_SM_INPUT_TRAY_UNIT),
    field<input, &smjob_input_tray::name>(OID_SM_INPUT_TRAY_NAME),
    field<input, &smjob_input_tray::media_weight>(OID_SM_INPUT_TRAY_MEDIA_WEIGHT),
    field<input, &smjob_input_tray::media_color>(OID_SM_INPUT_TRAY_MEDIA_COLOR),
    single<smjob_get_input_tray_status>(OID_SM_INPUT_TRAY_STATUS),
    field<output, &smjob_output_tray::type>(OID_SM_OUTPUT_TRAY_TYPE),
    field<output, &smjob_output_tray::unit>(OID_SM_OUTPUT_TRAY_UNIT),
    field<output, &smjob_output_tray::max_capacity>(OID_SM_OUTPUT_TRAY_MAX_CAPACITY),
    field<output, &smjob_output_tray::remaining>(OID_SM_OUTPUT_TRAY_REMAINING),
    field<output, &smjob_output_tray::status>(OID_SM_OUTPUT_TRAY_STATUS),
    field<output, &smjob_output_tray::name>(OID_SM_OUTPUT_TRAY_NAME),
    field<output, &smjob_output_tray::stacking_order>(OID_SM_OUTPUT_TRAY_STACKING_ORDER),
    field<output, &smjob_output_tray::page_delivery>(OID_SM_OUTPUT_TRAY_PAGE_DELIVERY),
};

}  // namespace

// The table has static storage, so it remains valid after this returns.
void smjob_oids_init()
{
    oid_register(sm_oids);
}
