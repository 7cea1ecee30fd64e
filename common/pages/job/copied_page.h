// copied_page.h: what a page's record says of the copy that the page belongs to.
#pragma once

#include <cstdint>

enum copy_quality_t : std::uint8_t {
    copy_quality_text,
    copy_quality_draft,
    copy_quality_mixed,
    copy_quality_film,
    copy_quality_picture,
    copy_quality_inverted = 9,
};

// The defaults stand for a page that was printed, not copied.
struct copied_page {
    copy_quality_t quality = copy_quality_mixed;
};
