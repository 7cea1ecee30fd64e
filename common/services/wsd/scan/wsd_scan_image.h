// wsd_scan_image.h: makes bitmap files of a scan's pages, and puts them into the job's queue while
// they are scanned.
//
// Each file has 54 bytes of header, then a palette unless it has colours, then the rows from top to
// bottom. A row has blue first, and is a multiple of 4 bytes long.
//
// After a function has returned false, the job has to end.
#pragma once

#include "common/base/memory/memory.h"
#include "common/scan/manager/scan_messages.h"
#include "common/services/wsd/scan/wsd_scan_ticket.h"

class page_queue;

// What a page becomes.
struct wsd_image_params {
    std::uint32_t pixels_per_line = 0;
    std::uint32_t lines = 0;
    wsd_scan_color color = wsd_rgb;
    std::uint32_t dpi = 0;

    std::uint32_t bytes_per_line() const;
    std::uint32_t file_size() const;
};
// What the ticket leads to, before the scanner has been asked.
wsd_image_params get_image_params(const wsd_scan_ticket &ticket);

class wsd_scan_image {
public:
    // `params` says what the pages become, whatever comes: longer ones are cut, and shorter ones
    // filled up with white.
    void begin_job(page_queue &pages, const wsd_image_params &params, const scan_page_size &size);
    [[nodiscard]] bool begin_page();
    // Takes the rows' buffer over.
    [[nodiscard]] bool add_rows(const scan_rows &rows);
    [[nodiscard]] bool end_page();

private:
    mem_owner<void> convert(const std::uint8_t *rows, std::uint32_t count) const;

    page_queue *pages_ = nullptr;
    wsd_image_params params_{};
    scan_page_size size_{};
    std::uint32_t lines_done_ = 0;
};
