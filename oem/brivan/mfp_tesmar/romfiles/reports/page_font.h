// page_font.h: a font that a prebuilt page brings along, and lines of text in it.
#pragma once

#include <string>
#include <string_view>

#include "oem/brivan/mfp_tesmar/romfiles/reports/typeface.h"

// Positions on the page are in 1/600 inch.
constexpr double units_per_point = 600.0 / 72;

class page_font {
public:
    // Downloads the printable characters of ASCII, and those of `more`, under the font's `name`,
    // which has to stay. `path` is the font file's.
    page_font(ipage_writer &writer, const char *path, std::string_view name,
              std::u16string_view more = {});

    // Draws a line of text in that size; y is its baseline. Throws std::runtime_error for a
    // character that wasn't downloaded.
    void draw(double points, int x, int y, std::string_view text);
    void draw(double points, int x, int y, std::u16string_view text);

private:
    ipage_writer &writer_;
    typeface face_;
    std::string_view name_;
    std::u16string characters_;
};
