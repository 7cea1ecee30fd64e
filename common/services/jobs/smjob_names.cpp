#include "common/services/jobs/smjob_names.h"

#include <initializer_list>
#include <iterator>

#include "common/base/debug/assert.h"

namespace {

struct reason_texts {
    const char *name;
    const char *keyword;
};
constexpr reason_texts reasons[] = {
#define SMJOB_REASON(name, keyword) {#name, keyword},
#include "common/services/jobs/smjob_reasons.def"
};

constexpr const char *g_smjob_format_map[] = {
    "",
    "application/octet-stream",
    "text/plain",
    "image/jpeg",
    "application/pdf",
    "application/postscript",
    "application/vnd.hp-PCL",
    "application/PCLm",
    "image/urf",
    "image/pwg-raster",
};
constexpr std::uint32_t g_smjob_format_map_size = std::size(g_smjob_format_map);
static_assert(SMJOB_FORMAT_NUM_ENTRIES == g_smjob_format_map_size);

// The names are those of consecutive values from `first` on.
const char *name_of(std::uint32_t value, std::uint32_t first,
                    std::initializer_list<const char *> names, const char *unknown)
{
    return value - first < names.size() ? names.begin()[value - first] : unknown;
}

}  // namespace

const char *smjob_name(smjob_type_t type)
{
    return name_of(type, SMJOB_TYPE_UNSPECIFIED,
                   {"SMJOB_TYPE_UNSPECIFIED", "SMJOB_TYPE_PRINT", "SMJOB_TYPE_SCAN",
                    "SMJOB_TYPE_FAXIN", "SMJOB_TYPE_FAXOUT"},
                   "*** Unknown value for enum smjob_type_t ***");
}

const char *smjob_name(smjob_state_t state)
{
    return name_of(state, SMJOB_STATE_PENDING,
                   {"SMJOB_STATE_PENDING", "SMJOB_STATE_PENDING_HELD", "SMJOB_STATE_PROCESSING",
                    "SMJOB_STATE_PROCESSING_STOPPED", "SMJOB_STATE_CANCELED", "SMJOB_STATE_ABORTED",
                    "SMJOB_STATE_COMPLETED"},
                   "*** Unknown value for enum smjob_state_t ***");
}

const char *smjob_name(smjob_reason_t reason)
{
    bool is_known = reason != SMJOB_STATE_REASON_UNKNOWN && reason < std::size(reasons);
    return is_known ? reasons[reason].name : "*** Unknown value for enum smjob_reason_t ***";
}

const char *smjob_name(smjob_orientation_t orientation)
{
    if (orientation == SMJOB_ORIENTATION_AUTO)
        return "SMJOB_ORIENTATION_AUTO";
    return name_of(orientation, SMJOB_ORIENTATION_PORTRAIT,
                   {"SMJOB_ORIENTATION_PORTRAIT", "SMJOB_ORIENTATION_LANDSCAPE",
                    "SMJOB_ORIENTATION_REVERSE_LANDSCAPE", "SMJOB_ORIENTATION_REVERSE_PORTRAIT"},
                   "*** Unknown value for enum smjob_orientation_t ***");
}

const char *smjob_name(smjob_quality_t quality)
{
    return name_of(quality, SMJOB_QUALITY_DRAFT,
                   {"SMJOB_QUALITY_DRAFT", "SMJOB_QUALITY_NORMAL", "SMJOB_QUALITY_HIGH"},
                   "*** Unknown value for enum smjob_quality_t ***");
}

const char *smjob_name(smjob_resolution_units_t units)
{
    return name_of(units, SMJOB_RES_UNIT_DOTS_PER_INCH,
                   {"SMJOB_RES_UNIT_DOTS_PER_INCH", "SMJOB_RES_UNIT_DOTS_PER_CM"},
                   "*** Unknown value for enum smjob_resolution_units_t ***");
}

const char *smjob_name(smjob_input_source_t source)
{
    return name_of(
        source, SMJOB_INPUT_SOURCE_ADF,
        {"SMJOB_INPUT_SOURCE_ADF", "SMJOB_INPUT_SOURCE_ADF_DUPLEX", "SMJOB_INPUT_SOURCE_PLATEN"},
        "*** Unknown value for enum smjob_input_source_t ***");
}

const char *smjob_get_reason_keyword(smjob_reason_t reason)
{
    return reason < std::size(reasons) ? reasons[reason].keyword : "";
}

const char *smjob_get_format_name(std::uint32_t index)
{
    DBG_ASSERT(index < g_smjob_format_map_size);
    return g_smjob_format_map[index];
}
