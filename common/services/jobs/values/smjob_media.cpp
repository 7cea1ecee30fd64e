#include "common/services/jobs/values/smjob_media.h"

#include <charconv>
#include <cmath>
#include <span>

#include "common/pages/media/media.h"
#include "common/pages/settings/printvar.h"
#include "common/services/jobs/smjob_log.h"

namespace {

struct pwg_name {
    std::uint32_t code;  // that drivers send, also of sizes that media.h doesn't have
    const char *name;
};

// Sizes that the printer doesn't take, and other codes of those that it does. Where a code or a
// name appears twice, the first row is used.
constexpr pwg_name g_sm_media_size_map[] = {
    {media_folio_alias, "na_foolscap_8.5x13in"},
    {268, "na_index-4x6_4x6in"},
    {361, "na_index-5x8_5x8in"},
    {257, "roc_16k_7.75x10.75in"},
    {69, "jpn_double-hagaki_200x148mm"},
    {363, "om_govt-legal_216x340mm"},
    {363, "na_oficio_8.5x13.4in"},
    {263, "om_16k_184x260mm"},
    {362, "om_index-card_100x150mm"},
    {362, "om_small-photo_100x150mm"},
    {261, "om_dbl-pc_148x200mm"},
    {261, "jpn_oufuku_148x200mm"},
    {360, "jpn_hagaki_100x148mm"},
    {6, "na_invoice_5.5x8.5in"},
    {17, "na_ledger_11x17in"},
    {365, "na_arch-b_12x18in"},
    {366, "na_index-3x5_3x5in"},
    {367, "na_5x7_5x7in"},
    {8, "iso_a3_297x420mm"},
    {368, "iso_ra3_305x430mm"},
    {369, "iso_sra3_320x450mm"},
    {370, "iso_ra4_215x305mm"},
    {371, "iso_sra4_225x320mm"},
    {12, "jis_b4_257x364mm"},
    {88, "jis_b6_128x182mm"},
    {298, "om_8k_270x390mm"},
    {372, "om_8k_260x368mm"},
    {299, "roc_8k_10.75x15.5in"},
    {19, "na_number-9_3.875x8.875in"},
};

constexpr pwg_name g_sm_media_type_map[] = {
    {media_type_transparency, "transparency"}, {media_type_light, "stationery-lightweight"},
    {media_type_plain, "stationery"},          {media_type_heavy, "stationery-heavyweight"},
    {media_type_cardstock, "cardstock"},       {media_type_labels, "labels"},
    {media_type_envelope, "envelope"},
};

const char *name_by_code(std::span<const pwg_name> map, std::uint32_t code)
{
    for (const pwg_name &row : map) {
        if (row.code == code)
            return row.name;
    }
    return "";
}

int code_by_name(std::span<const pwg_name> map, std::string_view name)
{
    for (const pwg_name &row : map) {
        if (row.name == name)
            return static_cast<int>(row.code);
    }
    return -1;
}

std::uint32_t default_size_code()
{
    std::uint32_t code;
    printvar_get_default_media_size(&code);
    return code;
}

}  // namespace

int smjob_get_supported_media_size(std::uint32_t index, smjob_media_size *size)
{
    if (index >= std::size(media_sizes))
        return SMJOB_INDEX_END;
    const media_size_row &row = media_sizes[index];
    *size = {row.code, row.pwg_name, row.dims.width, row.dims.height};
    return SMJOB_OK;
}

int smjob_get_supported_media_type_name(std::uint32_t index, const char **name)
{
    for (int row = 0; row < media_type_table_count(); ++row) {
        *name = smjob_get_media_type_name_by_code(media_type_table_at(row));
        if (**name == '\0')
            continue;
        if (index == 0)
            return SMJOB_OK;
        --index;
    }
    return SMJOB_INDEX_END;
}

const char *smjob_get_default_media_name()
{
    std::uint32_t code = default_size_code();
    const char *name = smjob_get_media_size_name_by_code(code);
    SMJOB_LOG(LOG_DEBUG, "NET: sm_job default papersize is %s pagesize is %d\n", name, code);
    return name;
}

std::uint32_t smjob_oem_get_default_media_size_index()
{
    smjob_media_size size;
    for (std::uint32_t index = 0; smjob_get_supported_media_size(index, &size) == SMJOB_OK;
         ++index) {
        if (size.code != default_size_code())
            continue;
        SMJOB_LOG(LOG_DEBUG, "%s - get default media size: %s\n", __func__, size.name);
        return index;
    }
    return 0;
}

int smjob_set_default_media_size(std::string_view pwg_name)
{
    smjob_media_size size;
    for (std::uint32_t index = 0; smjob_get_supported_media_size(index, &size) == SMJOB_OK;
         ++index) {
        if (size.name == pwg_name)
            return printvar_set_default_media_size(&size.code) == 0 ? SMJOB_OK : SMJOB_FAIL;
    }
    return SMJOB_FAIL;
}

const char *smjob_get_media_size_name_by_code(std::uint32_t code)
{
    if (const media_size_row *size = media_size_find(code))
        return size->pwg_name;
    return name_by_code(g_sm_media_size_map, code);
}

const char *smjob_get_media_type_name_by_code(std::uint16_t code)
{
    return name_by_code(g_sm_media_type_map, code);
}

int smjob_get_media_size_code_by_name(std::string_view pwg_name)
{
    for (const media_size_row &size : media_sizes) {
        if (size.pwg_name == pwg_name)
            return static_cast<int>(size.code);
    }
    return code_by_name(g_sm_media_size_map, pwg_name);
}

media_dims smjob_get_media_dims_by_name(std::string_view pwg_name)
{
    constexpr double longest = 1000;
    const std::string_view dims = pwg_name.substr(pwg_name.rfind('_') + 1);
    const double unit = dims.ends_with("mm") ? 100 : media_units_per_inch;
    const char *end = dims.data() + dims.size();
    double width = 0, height = 0;
    const char *x = std::from_chars(dims.data(), end, width).ptr;
    if (x == end || *x != 'x')
        return {};
    std::from_chars(x + 1, end, height);
    const bool is_possible = width > 0 && width < longest && height > 0 && height < longest;
    return is_possible ? media_dims{static_cast<std::uint32_t>(std::lround(width * unit)),
                                    static_cast<std::uint32_t>(std::lround(height * unit))}
                       : media_dims{};
}

int smjob_get_media_type_code_by_name(std::string_view keyword)
{
    return code_by_name(g_sm_media_type_map, keyword);
}
