// paper.h: the paper sizes that the interpreter knows, with their printable areas and PCL's logical
// pages.
#pragma once

#include <cstdint>
#include <span>

#include "interpreter/graphics/device/geometry.h"

constexpr std::uint8_t PDI_NO_XL_MEDIA = 255;
constexpr PDIipoint PDI_MOST_CUSTOM_INCHES{12, 18};  // a further fraction of an inch is allowed

// Lengths are dots at `resolution`, x across and y along the direction of feed. Origins and offsets
// count from the corner of the paper.
struct PDIpaperRecord {
    std::uint16_t code;     // OMpaper
    std::uint16_t pclCode;  // of the page size command
    std::uint8_t xlCode;    // PCL XL's MediaSize, or PDI_NO_XL_MEDIA
    bool envelope;
    bool simplexOnly;
    PDIipoint points;  // the size in 1/72 inch

    PDIipoint size;
    PDIipoint printable, printableOrigin;
    PDIipoint portrait, portraitOffset;                // the logical page
    PDIipoint landscape, landscapeOffset;              // the same
    PDIipoint secondPrintable, secondPrintableOrigin;  // only told to the page queue
    PDIipoint resolution;
};

// All papers at the resolution; (0, 0) means 300 dpi. Valid until another resolution is asked for.
std::span<const PDIpaperRecord> PDIbuildPaperTable(PDIipoint resolution);

// Null when there is none. OMpaper::CUSTOM has the size of the options. Valid until the next call.
const PDIpaperRecord *PDIfindPaper(int code, PDIipoint resolution);

// Makes the default paper the current one. Returns its code, or OMpaper::UNKNOWN.
int PDIinstallDefaultPaper();

// An unknown code selects the default paper, or Letter when that is unknown too. While a custom
// size is installed, OMpaper::CUSTOM means that one.
PDIpaperRecord PDIgetPaperInfo(int code, PDIipoint resolution);
