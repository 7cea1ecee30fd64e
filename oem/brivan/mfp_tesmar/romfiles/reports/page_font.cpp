/*
 * Puts a font into a print job and writes lines of text with it. The constructor downloads the
 * characters in the order of `characters_`, and draw() turns each character into its code by its
 * place in that same string, so the order must not change in between.
 */
#include "oem/brivan/mfp_tesmar/romfiles/reports/page_font.h"

#include <cmath>
#include <stdexcept>
#include <vector>

namespace {

constexpr std::uint16_t ascii = 21;  // the symbol set 0U
constexpr char16_t first_code = ' ';

}  // namespace

page_font::page_font(ipage_writer &writer, const char *path, std::string_view name,
                     std::u16string_view more)
    : writer_{writer}, face_{path}, name_{name}
{
    // ASCII characters keep their own codes: 'A' is at place 33 and gets 32 + 33 = 65. Those of
    // `more` follow from 127 on.
    for (char16_t character = first_code; character <= '~'; ++character)
        characters_ += character;
    characters_ += more;
    face_.download(writer, name, ascii, characters_, first_code);
}

void page_font::draw(double points, int x, int y, std::string_view text)
{
    // Each byte becomes one character, so text beyond ASCII needs the other overload.
    draw(points, x, y, std::u16string{text.begin(), text.end()});
}

void page_font::draw(double points, int x, int y, std::u16string_view text)
{
    const double size = points * units_per_point;
    std::vector<std::uint16_t> codes, advances;
    for (char16_t character : text) {
        std::size_t place = characters_.find(character);
        if (place == characters_.npos)
            throw std::runtime_error{"a text has a character that its font wasn't given"};
        codes.push_back(static_cast<std::uint16_t>(first_code + place));
        advances.push_back(
            static_cast<std::uint16_t>(std::lround(face_.advance(character) * size)));
    }
    ipage_set_font(writer_, name_, static_cast<float>(size), ascii);
    ipage_set_cursor(writer_, x, y);
    ipage_put_text_data(writer_, xl_attr::TextData, codes);
    ipage_put_text_data(writer_, xl_attr::XSpacingData, advances);
    ipage_put_op(writer_, xl_op::Text);
}
