// jux_codes.h: the numbers by which the page-description interpreter names papers and media to the
// print path.
#pragma once

#include <cstdint>

enum jux_paper : std::uint8_t {
    jux_letter = 0,
    jux_legal = 1,
    jux_a4 = 2,
    jux_executive = 3,
    jux_envelope_10 = 6,
    jux_envelope_monarch = 7,
    jux_envelope_c5 = 8,
    jux_envelope_dl = 9,
    jux_jis_b5 = 11,
    jux_iso_b5 = 12,
    jux_japanese_postcard = 14,
    jux_a5 = 16,
    jux_a6 = 17,
    jux_pcl5_custom = 101,
    jux_16k = 213,  // 195 x 270 mm
    jux_16k_184x260 = 214,
    jux_big_32k = 215,
    jux_32k = 216,
    jux_folio = 217,
    jux_oficio = 218,
    jux_statement = 219,
    jux_envelope_c6 = 220,
    jux_envelope_zl = 221,
    jux_b6 = 222,
    jux_a5l = 226,
    jux_custom = 227,
};

enum jux_media : std::uint8_t {
    jux_plain,
    jux_tough,
    jux_envelope,
    jux_transparency,
    jux_cardstock,
    jux_preprinted,
    jux_labels,
};
