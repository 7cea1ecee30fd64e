/*
 * Turns cut rows into page messages for the client, remembering for each side whether a page has
 * begun and how many channels have finished it; pipe_pages_start() clears this before a scan.
 */
#include "common/scan/pipeline/pipe_pages.h"

#include "common/scan/manager/scanlib.h"
#include "common/scan/pipeline/pipe_cutter.h"
#include "common/scan/pipeline/pipe_parts.h"
#include "common/scan/pipeline/pipe_tap.h"

namespace {

struct {
    bool has_begun;
    unsigned channels_done;
} pages[MAX_PIPE_CUTTERS];

}  // namespace

void pipe_pages_start()
{
    for (auto &page : pages)
        page = {};
}

void pipe_send_cut_rows(std::uint8_t page_side, icebuf &buffer, bool last)
{
    auto &page = pages[page_side];
    pipe_tap_send(PIPETAP_CUTTER, buffer);
    if (!scanpipe.client_present)
        return;
    if (!page.has_begun)
        scanlib_msg_page_start(page_side);
    page.has_begun = true;
    pipe_send_rows(page_side, buffer, last);
    // With 3 open channels, the counts 1 and 2 return here, and 3 ends the page.
    if (!last || ++page.channels_done < pipe_cutter_count_open_channels(page_side))
        return;
    page = {};
    scanlib_msg_page_end(page_side);
}
