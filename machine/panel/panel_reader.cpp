// Compares the display's cells with the glyphs of the font that the printer writes with. Some
// letters of different scripts look alike, so the whole line decides between them.
#include "machine/panel/panel_reader.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <cstdlib>
#include <map>
#include <vector>

#include "machine/panel/panel_controller.h"

// The built program also runs where the font isn't installed.
asm(".pushsection .rodata\n"
    "unifont: .incbin \"/usr/share/unifont/unifont.hex\"\n"
    ".byte 0\n"
    ".popsection");
extern "C" const char unifont[];

namespace machine {
namespace {

constexpr unsigned cell_width = 8;
constexpr unsigned cell_height = 16;
constexpr unsigned cells = panel_controller::width / cell_width;

using letters = std::vector<char32_t>;

// Glyphs as the font's file writes them: rows of two or four hexadecimal digits.
const std::map<std::string_view, letters> &glyphs()
{
    static const std::map<std::string_view, letters> known = [] {
        std::map<std::string_view, letters> found;
        for (std::string_view rest = unifont; !rest.empty();) {
            const std::size_t colon = rest.find(':'), end = rest.find('\n');
            found[rest.substr(colon + 1, end - colon - 1)].push_back(
                std::strtoul(rest.data(), nullptr, 16));
            rest.remove_prefix(end + 1);
        }
        return found;
    }();
    return known;
}

// The pixels of one cell, or of two for a wide letter, as the font's file would write them.
std::string glyph_at(const panel_controller &panel, unsigned line, unsigned cell, unsigned width)
{
    static constexpr char digits[] = "0123456789ABCDEF";
    std::string glyph;
    for (unsigned y = 0; y < cell_height; ++y) {
        for (unsigned x = 0; x < width * cell_width; x += 4) {
            unsigned value = 0;
            for (unsigned i = 0; i < 4; ++i)
                value =
                    value << 1 | panel.is_dark(cell * cell_width + x + i, line * cell_height + y);
            glyph += digits[value];
        }
    }
    return glyph;
}

const letters *find(const std::string &glyph)
{
    auto found = glyphs().find(glyph);
    return found != glyphs().end() ? &found->second : nullptr;
}

bool is_cyrillic(char32_t letter)
{
    return letter >= 0x400 && letter < 0x530;
}

// Whether this is a Cyrillic letter that no Latin one looks like. Its whole line is Cyrillic then.
bool is_only_cyrillic(const letters &alike)
{
    constexpr char32_t latin_end = 0x250;
    return std::ranges::any_of(alike, is_cyrillic) &&
           std::ranges::none_of(alike, [](char32_t letter) { return letter < latin_end; });
}

// Radicals look like ideographs, which are what is meant.
bool is_radical(char32_t letter)
{
    return letter >= 0x2E80 && letter < 0x2FE0;
}

char32_t choose(const letters &alike, bool in_cyrillic)
{
    auto fits = [&](char32_t letter) {
        return in_cyrillic ? is_cyrillic(letter) : !is_radical(letter);
    };
    auto found = std::ranges::find_if(alike, fits);
    return found != alike.end() ? *found : alike.front();
}

}  // namespace

void append_utf8(std::string &text, char32_t letter)
{
    if (letter < 0x80) {
        text += static_cast<char>(letter);
    } else if (letter < 0x800) {
        text += static_cast<char>(0xC0 | letter >> 6);
        text += static_cast<char>(0x80 | (letter & 0x3F));
    } else {
        text += static_cast<char>(0xE0 | letter >> 12);
        text += static_cast<char>(0x80 | (letter >> 6 & 0x3F));
        text += static_cast<char>(0x80 | (letter & 0x3F));
    }
}

std::string read_panel_line(const panel_controller &panel, unsigned line)
{
    static const letters unknown{U'?'};
    std::vector<const letters *> read;
    for (unsigned cell = 0; cell < cells;) {
        const letters *narrow = find(glyph_at(panel, line, cell, 1));
        bool may_be_wide =
            cell + 1 < cells && !(narrow && find(glyph_at(panel, line, cell + 1, 1)));
        const letters *wide = may_be_wide ? find(glyph_at(panel, line, cell, 2)) : nullptr;
        read.push_back(wide ? wide : narrow ? narrow : &unknown);
        cell += wide ? 2 : 1;
    }
    bool in_cyrillic =
        std::ranges::any_of(read, [](const letters *alike) { return is_only_cyrillic(*alike); });
    std::string text;
    for (const letters *alike : read)
        append_utf8(text, choose(*alike, in_cyrillic));
    text.erase(text.find_last_not_of(' ') + 1);
    return text;
}

}  // namespace machine
