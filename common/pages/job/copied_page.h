// copied_page.h: what a page's record says of the copy that the page belongs to. Image generators
// and print modes read it here; they don't ask the copier, which may be at the next copy already.
#pragma once

#include <cstdint>

enum copy_kind_t : std::uint8_t { copy_kind_normal, copy_kind_id_card, copy_kind_bill };

// The kind of document, as stored in the copier's settings. 5 and 6 have no meaning.
enum copy_quality_t : std::uint8_t {
    copy_quality_text = 0,
    copy_quality_draft = 1,
    copy_quality_mixed = 2,
    copy_quality_film = 3,
    copy_quality_picture = 4,
    copy_quality_fax_text = 7,
    copy_quality_fax_mixed = 8,
    copy_quality_id_card = 9,
    copy_quality_bill = 10,
    copy_quality_auto = 11,
    copy_quality_count = 12,
};

// How the images lie on a sheet.
enum copy_layout_t : std::uint8_t {
    copy_layout_none = 0,
    copy_layout_2in1 = 1,  // also the two sides of an ID card
    copy_layout_4in1 = 2,
    copy_layout_clone_2x2 = 4,  // one image, again and again
    copy_layout_clone_3x3 = 5,
    copy_layout_clone_4x4 = 6,
};

// One image over several sheets. copy_resize_t leaves these numbers free, since
// copy_choices_t::layout holds either.
enum copy_poster_t : std::uint8_t {
    copy_poster_none = 0,
    copy_poster_2x2 = 19,
    copy_poster_3x3 = 20,
    copy_poster_4x4 = 21,
};

// How an ID card's sides are arranged, as the panel numbers it.
enum copy_id_mode_t : std::uint8_t {
    copy_id_mode_full = 0,          // one above the other, each in its half of the sheet
    copy_id_mode_half = 1,          // one above the other, both in the upper half
    copy_id_mode_side_by_side = 2,  // in the upper half, too
    copy_id_mode_a5 = 3,            // on A5
};

// The defaults stand for a page that was printed, not copied.
struct copied_page {
    copy_kind_t kind = copy_kind_normal;
    copy_quality_t quality = copy_quality_mixed;
    copy_layout_t layout = copy_layout_none;
    copy_poster_t poster = copy_poster_none;
    copy_id_mode_t id_mode = copy_id_mode_full;
    bool deskew = false;          // find the ID card and straighten it
    bool from_feeder = false;     // not from the glass
    bool card_was_found = false;  // and straightened; set by the generator that does it

    bool is_clone() const { return layout >= copy_layout_clone_2x2; }
};
