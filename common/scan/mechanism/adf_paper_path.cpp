/*
 * Makes the record of the paper path for a new scan from the scan's settings and the sensor's
 * present state, and logs such a record. Counters and sides start from the defaults in the header.
 */
#include "common/scan/mechanism/adf_paper_path.h"

#include "common/base/debug/assert.h"
#include "common/scan/mechanism/adf_sensors.h"
#include "common/scan/support/scanlog.h"

adf_paper_path adf_paper_path_init(const scanvar &sv)
{
    adf_paper_path path{
        .in_page = adf_get_paper_in_path(),
        .pie_scale = sv.pie_scale,
        .use_duplex = sv.doc_src == SCAN_DOC_ADF_DUPLEX,
    };
    scanlog_print2("%s in_page=%d srcdpi=%d hw_dpi=%d\n", __func__, path.in_page, sv.dpi,
                   sv.hw_dpi_horiz);
    const auto get_margins =
        path.use_duplex ? scanmech_get_adf_duplex_margins : scanmech_get_adf_margins;
    // The page gapper reads the scan's resolution from these margins, so a scan can't go on
    // without them and an error halts.
    const SCANERR scerr = get_margins(sv.hw_dpi_horiz, sv.cmode, path.margins);
    DBG_ASSERT_TEXT_VALUE("scerr==0", scerr == SCANERR_NONE, scerr);
    return path;
}

void adf_paper_path_debug_log(const adf_paper_path &path)
{
    scanlog_print1("%s in_page=%d row_counter=%d tof=%d bof=%d use_duplex=%d duplex_page_side=%d\n",
                   __func__, path.in_page, path.row_counter, path.tof, path.bof, path.use_duplex,
                   path.duplex_page_side);
}
