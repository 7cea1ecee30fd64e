// page_font.h: a font that a prebuilt page brings along, and lines of text in it.
#pragma once

#include <string>
#include <string_view>

#include "oem/brivan/mfp_tesmar/romfiles/reports/typeface.h"

constexpr double units_per_point = 600.0 / 72;

class page_font {
public:
    // Downloads the printable characters of ASCII, and `more` of up to 100 others.
    page_font(ipage_writer &writer, const char *path, std::string_view name,
              std::u16string_view more = {});

    void draw(double points, int x, int y, std::string_view text);
    void draw(double points, int x, int y, std::u16string_view text);

private:
    ipage_writer &writer_;
    typeface face_;
    std::string_view name_;
    std::u16string characters_;
};
