// copy_to_host.h: sends copies to a host's program instead of the printer, and lets it set and
// steer the copier.
//
// The program sends service commands (see docs/acl.md) of the code `acl_copy`, whose parameters are
// a cth_command and three bytes. After `cth_start_job`, the connection carries the copy's pages:
//
//     status     20 bytes   magic, a cth_status, 0, 0, and the packet's number; big-endian words
//     plane      44 bytes   after each `cth_plane_data`: pixels a row, rows (words), bits a pixel,
//                           whether it is the page's last (half words), and zeros
//     rows                  without padding
//
// The next commands are answered in between.
#pragma once

#include <cstdint>

constexpr std::uint16_t acl_copy = 0x16FF;
constexpr std::uint32_t cth_magic = 0x788ABEFD;
constexpr std::uint32_t cth_status_size = 20;
constexpr std::uint32_t cth_plane_header_size = 44;

// A command to set something has one byte for the new value, unless the comment says more.
enum cth_command : std::uint8_t {
    cth_start_job = 0,
    cth_set_resize = 1,   // a cth_resize, and a percentage of two bytes
    cth_next = 2,         // scan the next document
    cth_set_quality = 3,  // a cth_quality, and the colour mode
    cth_set_num_copies = 4,
    cth_set_brightness = 5,
    cth_id_copy = 6,  // copy an ID card
    cth_id_next = 7,
    cth_id_finish = 8,
    cth_set_tint = 9,  // red, green, blue
    cth_set_color_mode = 10,
    cth_set_contrast = 11,
    cth_set_sharpness = 12,
    cth_set_background = 13,
    cth_set_orientation = 14,  // of several images on a sheet; 1: landscape
    cth_set_paper_size = 15,
    cth_get_config = 16,  // the saved CopyConf follows the response
    cth_reset_config = 17,
};

// The scale of a copy. Other values mean 100%.
enum cth_resize : std::uint8_t {
    cth_resize_4up = 2,
    cth_resize_2up = 3,
    cth_resize_a4_to_letter = 4,
    cth_resize_letter_to_a4 = 5,
    cth_resize_full_page = 6,
    cth_resize_custom = 7,  // by the percentage, which has no effect with the others
    cth_resize_legal_to_letter = 9,
    cth_resize_legal_to_a4 = 10,
};

enum cth_quality : std::uint8_t {
    cth_quality_draft = 1,
    cth_quality_text = 2,
    cth_quality_mixed = 3,
    cth_quality_film = 4,
    cth_quality_picture = 5,
    cth_quality_fax_text = 6,
    cth_quality_fax_mixed = 7,
};

enum cth_status : std::uint32_t {
    cth_job_start = 1,
    cth_page_start = 2,
    cth_sheet_start = 3,
    cth_plane_data = 4,
    cth_page_end = 6,
    cth_job_end = 7,  // also when it was refused or cancelled; only whole pages have their end then
};

void copy_to_host_init();
