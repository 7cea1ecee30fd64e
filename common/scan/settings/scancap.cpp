/*
 * Answers questions about the scanner from the capabilities that the product supplies through
 * scanplat. Each question fetches them anew, so nothing is kept here that could go stale. The
 * lists in them are arrays of fixed size that end at the first 0 or, when full, at the end of the
 * array, and the searches here depend on that.
 */
#include "common/scan/settings/scancap.h"

#include <algorithm>
#include <string>

#include "common/base/debug/assert.h"
#include "common/scan/settings/scanplat.h"
#include "common/scan/settings/scanvar.h"
#include "common/scan/support/scanlog.h"

namespace {

// Relies on a rising list. `out` follows the entries, so the largest remains when none reaches
// `dpi`: with 300 and 600, 400 gives 600, and so does 1200. An empty list leaves 0.
SCANERR pick(const scancap::dpi_list &list, std::uint32_t dpi, std::uint32_t &out)
{
    out = 0;
    for (std::uint32_t entry : list) {
        if (entry == 0)
            break;
        out = entry;
        if (entry >= dpi)
            break;
    }
    return out == 0 ? SCANERR_NO_ENTRY : SCANERR_NONE;
}

bool is_feeder(scan_doc_src doc_src)
{
    bool feeder = doc_src == SCAN_DOC_ADF || doc_src == SCAN_DOC_ADF_DUPLEX;
    DBG_ASSERT_TEXT_VALUE("0", feeder || doc_src == SCAN_DOC_FLATBED, doc_src);
    return feeder;
}

template <typename Number>
std::string join(const Number *list, int most)
{
    std::string text;
    // The bound comes first, since a full list has no 0 to stop at.
    for (int i = 0; i < most && list[i] != 0; ++i)
        text += (i == 0 ? "" : ",") + std::to_string(list[i]);
    return text;
}

}  // namespace

scancap scancap_get()
{
    return scanplat_get_scancap();
}

bool scancap_has_dpi(scan_doc_src source, std::uint32_t dpi)
{
    DBG_ASSERT_TEXT_VALUE("0", source == SCAN_DOC_FLATBED || source == SCAN_DOC_ADF, source);
    scancap caps = scancap_get();
    bool feeder = source == SCAN_DOC_ADF;
    const scancap::dpi_list &list = feeder ? caps.adf_horiz_dpi : caps.fb_horiz_dpi;
    // 0 is excluded because the search would find the 0 that ends the list.
    return (feeder ? caps.has_adf : caps.has_flatbed) && dpi != 0 &&
           std::ranges::find(list, dpi) != std::end(list);
}

bool scancap_has_data_type(std::uint8_t type)
{
    scancap caps = scancap_get();
    // Only what precedes the first 0 counts, so type 0 is never found.
    auto end = std::ranges::find(caps.scan_data_type, 0);
    return std::find(caps.scan_data_type, end, type) != end;
}

SCANERR scancap_pick_horiz_dpi(scan_doc_src doc_src, std::uint32_t dpi, std::uint32_t &out)
{
    scancap caps = scancap_get();
    return pick(is_feeder(doc_src) ? caps.adf_horiz_dpi : caps.fb_horiz_dpi, dpi, out);
}

SCANERR scancap_pick_vert_dpi(scan_doc_src doc_src, std::uint32_t dpi, std::uint32_t &out)
{
    scancap caps = scancap_get();
    return pick(is_feeder(doc_src) ? caps.adf_vert_dpi : caps.fb_vert_dpi, dpi, out);
}

void scancap_dump()
{
    scancap caps = scancap_get();
    scanlog_print1("scancap has_adf=%d has_flatbed=%d has_duplex=%d has_nsensor=%d\n", caps.has_adf,
                   caps.has_flatbed, caps.has_duplex, caps.has_nsensor);
    scanlog_print1("scancap fb_horiz_dpi=%s\n", join(caps.fb_horiz_dpi, SCAN_CAP_DPI_MAX).c_str());
    scanlog_print1("scancap fb_vert_dpi=%s\n", join(caps.fb_vert_dpi, SCAN_CAP_DPI_MAX).c_str());
    scanlog_print1("scancap scan_data_type=%s\n",
                   join(caps.scan_data_type, SCAN_CAP_DATA_TYPE_MAX).c_str());
}
