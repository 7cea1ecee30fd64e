/*
 * Writes the attributes that describe paper sizes, their collections and the trays. Paper data
 * sits in parallel OID lists: one index selects the dimensions, margins, source and type of the
 * same size, and small member tables say which lists go into a collection. A collection is a flat
 * run of values, so each BEG_COLLECTION needs its END_COLLECTION at the right place. Trays use
 * tables of keys in a similar way, but each tray becomes one string.
 */
#include "common/services/ipp/attributes/ipp_media_attrs.h"

#include "common/pages/media/media.h"
#include "common/services/ipp/attributes/ipp_attr_def.h"
#include "common/services/jobs/values/smjob_media.h"
#include "common/settings/oid/oid_names.h"

namespace {

using enum ipp_tag;

// --- collections

struct member {
    const char *name;
    ipp_tag tag;
    oid_t oid;  // with a value for each supported size
};
constexpr member size_members[] = {
    {"x-dimension", INTEGER, OID_SM_MEDIA_X_DIMENSION},
    {"y-dimension", INTEGER, OID_SM_MEDIA_Y_DIMENSION},
};
constexpr member name_members[] = {
    {"media-size-name", KEYWORD, OID_SM_MEDIA_SUPPORTED},
};
constexpr member other_members[] = {
    {"media-top-margin", INTEGER, OID_SM_MEDIA_TOP_MARGIN},
    {"media-bottom-margin", INTEGER, OID_SM_MEDIA_BOTTOM_MARGIN},
    {"media-left-margin", INTEGER, OID_SM_MEDIA_LEFT_MARGIN},
    {"media-right-margin", INTEGER, OID_SM_MEDIA_RIGHT_MARGIN},
    {"media-source", KEYWORD, OID_SM_MEDIA_SOURCE},
    {"media-type", KEYWORD, OID_SM_MEDIA_TYPE},
    {"duplex-supported", INTEGER, OID_SM_DUPLEX_SUPPORTED},
};

// The list of widths decides how many sizes there are; the width is read just for the result of
// the call.
bool media_exists(std::uint32_t index)
{
    std::uint32_t width;
    return oid_get_uint32(OID_SM_MEDIA_X_DIMENSION, index, &width) == 0;
}

void add_members(std::span<const member> members, std::uint32_t index, ipp_attr_grps &out)
{
    for (const member &added : members) {
        out.add_member(added.name);
        ipp_add_oid_value(added.oid, index, added.tag, out);
    }
}

void add_media_size(std::uint32_t index, ipp_attr_grps &out)
{
    out.add_value(BEG_COLLECTION);
    add_members(size_members, index, out);
    out.add_value(END_COLLECTION);
}

enum class size_name : bool { left_out, given };

void ipp_add_media_col(std::uint32_t index, size_name name, ipp_attr_grps &out)
{
    out.add_value(BEG_COLLECTION);
    out.add_member("media-size");
    // Writes a whole nested collection as the value of media-size. Its END_COLLECTION comes before
    // the next member, so the names that follow belong to the outer collection.
    add_media_size(index, out);
    if (name == size_name::given)
        add_members(name_members, index, out);
    add_members(other_members, index, out);
    out.add_value(END_COLLECTION);
}

// --- trays: "key=value;" for each key, in the words of the Printer MIB

struct tray_key {
    const char *key;
    oid_t oid;
    bool is_per_media = false;  // its index is that of the paper in the tray, not the tray's
    const char *unknown = "Not Set";
};
constexpr tray_key input_tray_keys[] = {
    {.key = "type=", .oid = OID_SM_INPUT_TRAY_TYPE, .unknown = "other"},
    {"maxcapacity=", OID_SM_INPUT_TRAY_MAX_CAPACITY},
    {"level=", OID_SM_INPUT_TRAY_LEVEL},
    {"unit=", OID_SM_INPUT_TRAY_UNIT},
    {"name=", OID_SM_INPUT_TRAY_NAME},
    {"medianame=", OID_SM_MEDIA_DEFAULT},
    {"mediaweight=", OID_SM_INPUT_TRAY_MEDIA_WEIGHT},
    {"mediacolor=", OID_SM_INPUT_TRAY_MEDIA_COLOR},
    {"status=", OID_SM_INPUT_TRAY_STATUS},
    {.key = "mediafeed=", .oid = OID_SM_MEDIA_X_DIMENSION, .is_per_media = true},
    {.key = "mediaxfeed=", .oid = OID_SM_MEDIA_Y_DIMENSION, .is_per_media = true},
};
constexpr tray_key output_tray_keys[] = {
    {"type=", OID_SM_OUTPUT_TRAY_TYPE},
    {"unit=", OID_SM_OUTPUT_TRAY_UNIT},
    {"maxcapacity=", OID_SM_OUTPUT_TRAY_MAX_CAPACITY},
    {"remaining=", OID_SM_OUTPUT_TRAY_REMAINING},
    {"status=", OID_SM_OUTPUT_TRAY_STATUS},
    {"name=", OID_SM_OUTPUT_TRAY_NAME},
    {"stackingorder=", OID_SM_OUTPUT_TRAY_STACKING_ORDER},
    {"pagedelivery=", OID_SM_OUTPUT_TRAY_PAGE_DELIVERY},
};

constexpr std::size_t tray_value_size = 64;

// Anything that isn't a string is read as a number and printed in decimal. After false the text
// must not be used.
bool ipp_tray_oid_value(oid_t oid, std::uint32_t index, char (&text)[tray_value_size])
{
    if (oid_get_type(oid) == OID_TYPE_STRING)
        return oid_get_string(oid, index, text, sizeof text) == 0;
    std::uint32_t number;
    return oid_get_uint32(oid, index, &number) == 0 && dbg_sprintf(text, "%u", number) > 0;
}

// Adds the description of one tray.
void _get_printer_tray(const char *kind, std::span<const tray_key> keys, std::uint32_t tray,
                       ipp_attr_grps &out)
{
    // An input tray has 11 keys of at most 12 characters; with 63 for the value and a semicolon
    // each, that is 11 * 76 = 836 bytes. The 8 output keys of at most 14 need 8 * 78 = 624. New
    // keys must keep the sum within the array.
    std::uint8_t room[1024];  // enough for every key with the longest value
    byte_writer description{room};
    for (const tray_key &item : keys) {
        // The dimension lists are indexed by paper size, so a tray number would pick an unrelated
        // size there; these keys use the default size's index for every tray.
        std::uint32_t index = item.is_per_media ? smjob_oem_get_default_media_size_index() : tray;
        char value[tray_value_size];
        bool is_known = ipp_tray_oid_value(item.oid, index, value);
        if (!is_known)
            IPP_LOG(LOG_DEBUG, "IPP_prt_req_attr: %s - could not get %s %s for index: %u\n",
                    __func__, kind, item.key, tray);
        description.text(item.key);
        // An unread value doesn't drop its key: a missing level gives "level=Not Set;", a missing
        // input tray type "type=other;".
        description.text(is_known ? value : item.unknown);
        description.text(";");
    }
    out.add_value(OCTET_STRING, description.written());
}

void add_trays(const char *kind, std::span<const tray_key> keys, ipp_attr_grps &out)
{
    std::uint32_t count = 0;
    oid_get_uint32(OID_SM_NUMBER_OF_TRAYS, 0, &count);
    for (std::uint32_t tray = 0; tray < count; ++tray)
        _get_printer_tray(kind, keys, tray, out);
}

}  // namespace

void ipp_media_supported(const ipp_req_ctxt_t &, ipp_attr_grps &out)
{
    // The dimensions are in hundredths of a millimetre: 3.875 in is 98.425 mm, cut to 9842, and 13
    // in is 330.2 mm, or 33020. New limits need new keywords below.
    static_assert(media_custom_min == media_dims{9842, 14605} &&
                      media_custom_max == media_dims{21590, 33020},
                  "the keywords say these sizes");
    ipp_add_oid_values(OID_SM_MEDIA_SUPPORTED, KEYWORD, out);
    out.add_text(KEYWORD, "custom_min_3.875x5.75in");
    out.add_text(KEYWORD, "custom_max_8.5x13in");
}

void ipp_media_size_supported(const ipp_req_ctxt_t &, ipp_attr_grps &out)
{
    for (std::uint32_t index = 0; media_exists(index); ++index)
        add_media_size(index, out);
    // Custom sizes come as one last collection, with ranges where the fixed sizes have single
    // numbers: 9842 to 21590 wide and 14605 to 33020 high.
    out.add_value(BEG_COLLECTION);
    out.add_member("x-dimension");
    out.add_range(media_custom_min.width, media_custom_max.width);
    out.add_member("y-dimension");
    out.add_range(media_custom_min.height, media_custom_max.height);
    out.add_value(END_COLLECTION);
}

void ipp_media_col_database(const ipp_req_ctxt_t &, ipp_attr_grps &out)
{
    // The row for this is ipp_named_only, so a request for "all" doesn't bring the collections of
    // every size.
    for (std::uint32_t index = 0; media_exists(index); ++index)
        ipp_add_media_col(index, size_name::left_out, out);
}

void ipp_media_col_default(const ipp_req_ctxt_t &, ipp_attr_grps &out)
{
    ipp_add_media_col(smjob_oem_get_default_media_size_index(), size_name::left_out, out);
}

void ipp_media_col_ready(const ipp_req_ctxt_t &, ipp_attr_grps &out)
{
    // The same paper as in ipp_media_col_default, with media-size-name added.
    ipp_add_media_col(smjob_oem_get_default_media_size_index(), size_name::given, out);
}

void ipp_printer_input_tray(const ipp_req_ctxt_t &, ipp_attr_grps &out)
{
    add_trays("INPUT_TRAY", input_tray_keys, out);
}

void ipp_printer_output_tray(const ipp_req_ctxt_t &, ipp_attr_grps &out)
{
    add_trays("OUTPUT_TRAY", output_tray_keys, out);
}
