// typeface.h: a TrueType font of the build's machine, from which glyphs are cut for print jobs.
#pragma once

#include <string_view>

#include <ft2build.h>
#include FT_FREETYPE_H

#include "common/print/reports/writer/writer.h"

// Their licences are in /usr/share/doc, under fonts-wqy-microhei and fonts-dejavu-core.
constexpr char micro_hei_path[] = "/usr/share/fonts/truetype/wqy/wqy-microhei.ttc";
constexpr char serif_path[] = "/usr/share/fonts/truetype/dejavu/DejaVuSerif.ttf";
constexpr char bold_sans_path[] = "/usr/share/fonts/truetype/dejavu/DejaVuSans-Bold.ttf";

// Throws std::runtime_error when the file or a character is missing.
class typeface {
public:
    explicit typeface(const char *path);
    ~typeface();
    typeface(const typeface &) = delete;
    typeface &operator=(const typeface &) = delete;

    // How far the next character stands from this one, in ems.
    double advance(char16_t character);
    // The character's bitmap, of one bit a dot. It is valid until the next call.
    const FT_GlyphSlotRec &render(char16_t character, unsigned dots_per_em);

    // Appends the characters to the job as a PCL XL font of that name. Their codes count up from
    // `first_code`.
    void download(ipage_writer &writer, std::string_view name, std::uint16_t symbol_set,
                  std::u16string_view characters, std::uint16_t first_code);

private:
    const FT_GlyphSlotRec &load(char16_t character, FT_Int32 flags);

    FT_Library library_ = nullptr;
    FT_Face face_ = nullptr;
};
