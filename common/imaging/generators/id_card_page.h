// id_card_page.h: a scanned side of an ID card, collected until the card can be looked for on it. A
// pixel is a byte; 0 is white.
#pragma once

#include "common/imaging/generators/buffers.h"

class id_card_page {
public:
    // Copies the rows. Returns false when memory is short.
    bool append(const PAGE_DATA &page, strip rows);

    // Once, after the last row. Straightens the card and puts it at its place in rows of the page's
    // length; `page` then says that it was found. Otherwise the result is the part of the page that
    // has room on half the sheet, with the ink in its middle. The rows lie in this object's memory.
    strip gen_process_deskew_strip(PAGE_DATA &page);

private:
    row_store rows_;
    buffer_owner corrected_;
};
