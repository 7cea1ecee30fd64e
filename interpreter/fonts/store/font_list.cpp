// The pages that list all fonts, each with a sample and the sequence that selects it. They are
// drawn as a job's text is, in PC-8. Positions are in piu (1/7200 inch).
#include <algorithm>
#include <cstdio>
#include <string_view>
#include <utility>

#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/fonts/store/current_font.h"
#include "interpreter/fonts/store/store.h"
#include "interpreter/fonts/text/text.h"
#include "interpreter/graphics/page/cursor.h"
#include "interpreter/graphics/page/page.h"
#include "interpreter/host/cancel.h"
#include "interpreter/runtime/bios/bios.h"

namespace {

// This is 7 inches. PDIfontList() prints nothing on narrower pages.
constexpr int least_page_width = 50400;
constexpr int left = 2160, heading_x = 6480, first_row = 8400, titles_y = 6000, line = 1200;
constexpr int heading_y = 3600, section_gap = 1800;
constexpr int usual_ascent = 900, usual_descent = 300;                     // of a line of text
constexpr int second_sample = 1440, scalable_row_height = 3000;            // from the baseline
// These are 2/3 inch for a row, measured from its baseline, 2 inches for a section and 4 inches
// for the notices. section_room also limits what extent_of() returns.
constexpr int row_room = 4800, section_room = 14400, notice_room = 28800;  // that must be left

struct columns {
    int name, set, pitch, points, style, weight, sample;  // 0 where there is no such column
    const char *sample_title;                             // its blanks are underlined too
};
constexpr const char *bitmap_title = "Print Sample        ";
constexpr const char *scalable_title = "Print Sample            ";

// In both tables, bitmap fonts come before scalable ones.
constexpr columns resident_columns[] = {
    {.name = 6480,
     .set = 15984,
     .pitch = 23328,
     .points = 26352,
     .style = 29376,
     .weight = 32400,
     .sample = 35856,
     .sample_title = bitmap_title},
    {.name = 6480,
     .style = 24192,
     .weight = 27216,
     .sample = 31104,
     .sample_title = scalable_title},
};
constexpr columns soft_columns[] = {
    {.name = 6912,
     .set = 16416,
     .pitch = 23760,
     .points = 26784,
     .style = 29808,
     .weight = 32832,
     .sample = 36288,
     .sample_title = bitmap_title},
    {.name = 6912,
     .set = 16416,
     .style = 24192,
     .weight = 27216,
     .sample = 31104,
     .sample_title = scalable_title},
};

struct samples {
    FRSfamily family;
    const char *first, *second;
};
constexpr const char *upper_half =
    "\xa1\xa2\xa3\xa4\xa5\xb1\xb2\xb3\xb4\xb5\xb6\xb7\xb8\xb9\xba\xdb"
    "\xde\xe0\xe3\xe8\x9b\x9c\x9d\x9e";
constexpr samples scalable_samples{{}, "`abCDEfghijKLmnoPQu($)@#&0123'", upper_half};
constexpr samples bitmap_samples{{}, "`ABCDEfghij[|}@#^&=123'", upper_half};
constexpr samples picture_samples[] = {
    {FRS_FAMILY_SYMBOL, "\341abcdefghijklmnopq\362rstuvwxyzJV\361",
     "$Y*@\xd6\xc0\xd1\xb4X\xb6\xa6\xa5\xb1W\xc3\xa7\xc2\xc4S"},
    {FRS_FAMILY_WINGDINGS, "\x9a\xa9\xb4\xf4\xfc=8([BP\xb6\xc1NML\\D2'\xa5\x9b",
     "\xd8\xf1QO+\xb3\x86\x94vtE{m$-]\xb4T6&\xd7"},
    {FRS_FAMILY_DINGBATS, "ABCDEfghij", "\xa1\xa2\xb3\xb4\xb6\xb8\xb9\xbb\xbd\xc1#$"},
};

// list() gives a resident bitmap font one row and one position per set, so the second font starts
// at position 7.
constexpr int bitmap_sets[] = {SYMSET_ROMAN8,         SYMSET_PC8,           PDIsymbolSet(11, 'U'),
                               PDIsymbolSet(12, 'U'), PDIsymbolSet(0, 'N'), PDIsymbolSet(1, 'U')};

constexpr int bold = 3;  // a stroke weight

// The fonts of one list: soft or resident, and scalable or bitmaps.
struct font_group {
    bool soft, scalable;
};

constexpr const char *notices[] = {
    "The Nimbus, URW, P052, C059, Z003 and D050000L fonts",
    "are by URW++ Design & Development.",
    "The DejaVu fonts are by the DejaVu project, and are",
    "based on Bitstream Vera.",
    "",
    "The names after \"is similar to\" are trademarks of",
    "their owners. They say which font a job gets in",
    "their place; those fonts are not in this printer.",
};

void use_set(int value)
{
    PDIcharacterset(PDI1symsetType(value), value);
}

// A bitmap font keeps its own size, so the call does nothing for it. For a scalable one, 12 points
// become 480 units.
void use_size(float points)
{
    if (PDIf->scalable)
        PDI1scalefont(points * SIZE_UNITS_PER_POINT);
}

// The font has to be selected first, because use_size() works on PDIf.
void use_font(int id, float points, int set = SYMSET_PC8)
{
    PDIfselect(id);
    use_size(points);
    use_set(set);
}

// Takes the first match in the order of the IDs, and DEFAULT_FONT when nothing matches.
int find_resident(auto test)
{
    for (const FONT *font : PDIfonts())
        if (font->Origin == OrgRomSys && test(*font))
            return font->ID;
    return DEFAULT_FONT;
}

int count_unnumbered()
{
    int count = 0;
    for (const FONT *font : PDIfonts{0, NUMERIC_BASE_ID})
        if (font->Status == StatUsed)
            ++count;
    return count;
}

// The first character stands out, and the next ones grow.
void PDIfontListSample(int x, int y, std::string_view text)
{
    constexpr std::size_t growing = 18;
    PDIsetabsx(x);
    PDIsetabsy(y);
    for (std::size_t i = 0; i < text.size(); ++i) {
        // The first character has 12 points, the second 6.5 + 0.5 = 7, the third 7.5 and so on to
        // 15.5 at index 18; the rest have 12 again.
        use_size(i >= 1 && i <= growing ? 6.5f + i / 2.0f : 12);
        // Without the cast a code above 127 could arrive as a negative number, as char may be
        // signed.
        PDIprintchar(std::uint8_t(text[i]), true);
    }
}

// Output moves down the page with y. The title and the columns of the present list are members so
// that start_row() can repeat them when a row opens a new page.
class font_list {
public:
    explicit font_list(int page_length) : page_length(page_length) {}

    void print()
    {
        PDIfontListHeader();
        list("Resident Fonts \304\304 Scalable", {.soft = false, .scalable = true});
        list("Resident Fonts \304\304 Bitmapped", {.soft = false, .scalable = false});
        constexpr font_group soft_bitmaps{.soft = true, .scalable = false};
        constexpr font_group soft_outlines{.soft = true, .scalable = true};
        // Asked before the page is begun, so that no empty page comes out when there are no soft
        // fonts to list.
        if (has_fonts(soft_bitmaps) || has_fonts(soft_outlines)) {
            new_page();
            list("Soft Fonts \304\304 Bitmapped", soft_bitmaps);
            list("Soft Fonts \304\304 Scalable", soft_outlines);
        }
        print_notices();
        PDIformfeed();
    }

private:
    // Soft fonts without a number can't be selected by the sequences that are shown.
    static bool is_listed(const FONT &font, font_group group)
    {
        bool is_numbered =
            font.isSoft() && !font.originalStringID && font.FontID.name.numericID != NO_NUMERIC_ID;
        // Derived fonts are in no group: they are neither soft nor of resident origin.
        return font.scalable == group.scalable &&
               (group.soft ? is_numbered : font.Origin == OrgRomSys);
    }

    // The listed font that comes next after this position, or null.
    static const FONT *next_font(int position, font_group group)
    {
        // Soft fonts go by their numbers, which needn't follow the order of the IDs, so each step
        // searches the whole table for the smallest number above the position. With 2, 9 and 5 in
        // the table, position 2 leads to 5.
        const FONT *next = nullptr;
        for (const FONT *font : PDIfonts())
            if (is_listed(*font, group) && order_of(*font) > position &&
                (!next || order_of(*font) < order_of(*next)))
                next = font;
        return next;
    }

    static int order_of(const FONT &font)
    {
        return font.isSoft() ? font.FontID.name.numericID : font.ID;
    }
    static bool has_fonts(font_group group) { return next_font(-1, group); }

    void list(const char *heading, font_group group)
    {
        if (!has_fonts(group))
            return;
        title = heading;
        // The flag is the index: false takes the bitmap columns, true the scalable ones.
        // PDIfontListSection() reads title and at, so both have to be set before it.
        at = (group.soft ? soft_columns : resident_columns)[group.scalable];
        PDIfontListSection();
        int position = 0;
        // Printing may free derived fonts, but none of those is listed, so the font is still there
        // when order_of() needs it. Soft fonts show their own number, resident ones a count from
        // 1.
        for (const FONT *font = next_font(-1, group); font && !hostYieldAndCheckCancel();
             font = next_font(order_of(*font), group))
            if (group.scalable)
                PDIfontListScalable(*font, group.soft ? order_of(*font) : ++position);
            else if (group.soft)
                PDIfontListBitmap(*font, order_of(*font), font->symbolSet);
            else
                for (int set : bitmap_sets)
                    PDIfontListBitmap(*font, ++position, set);
    }

    void PDIfontListHeader()
    {
        PDItrotate(RotNone);
        PDIunderspace(true);
        PDIunderline(UNDERLINE_OFF);
        // The last row before a page break leaves its own font and symbol set behind, so each page
        // selects these again.
        use_font(title_font, 14, SYMSET_ASCII);
        PDIprintfAt(heading_x, heading_y, "Trevanic Limited %s PCL %s Font Dump, page %d",
                    productName, productVersion, page_number++);
        // PDIfontListSection() takes this value of y as the sign of a fresh page.
        y = first_row;
    }

    void new_page()
    {
        PDIformfeed();
        PDIfontListHeader();
    }

    void PDIfontListTitles(int titles_line) const
    {
        const std::pair<int, const char *> titles[] = {
            {left, "Position"},       {at.name, "     Font Name     "},
            {at.set, " Symbol Set "}, {at.pitch, "Pitch"},
            {at.points, "Points"},    {at.style, "Style"},
            {at.weight, "Weight"},    {at.sample, at.sample_title}};
        use_font(tiny_font, 8.5);
        PDIunderline(UNDERLINE_FLOATING_DOUBLE);
        for (auto [x, text] : titles)
            if (x)
                PDIprintfAt(x, titles_line, "%s", text);
        PDIunderline(UNDERLINE_OFF);
    }

    void PDIfontListSection()
    {
        if (page_length - y < section_room)
            new_page();
        // On a fresh page the titles go to 6000, above the heading at 8400. Further down, with y
        // at 30000, the titles go to 31200 and the heading to 30000 + 1200 + 1800 = 33000, with
        // the rows from 34800 on.
        PDIfontListTitles(y <= first_row ? titles_y : y + line);
        if (y > first_row)
            y += line + section_gap;
        use_font(main_font, 12);
        PDIunderline(UNDERLINE_FLOATING);
        PDIprintfAt(left, y, "%s", title);
        PDIunderline(UNDERLINE_OFF);
        y += section_gap;
    }

    // Moves y to the baseline of the row and selects the small font for its columns. On a page
    // 79200 high, y = 73600 and an ascent of 900 leave 4700, less than row_room, so the row goes
    // to the next page, under a repeated heading.
    void start_row(int ascent)
    {
        if (page_length - (y + ascent) < row_room) {
            new_page();
            PDIfontListSection();
        }
        y += ascent;
        use_font(tiny_font, 8.5);
    }

    void print_name(const FONT &font) const
    {
        // A resident scalable font shows two names: its own face name, and below it the one in its
        // FONT record. Others show only the latter.
        if (font.Origin != OrgRomSys || !font.scalable)
            return PDIprintfAt(at.name, y, "%.*s", FONT_NAME(font));
        PDIprintfAt(at.name, y, "%s", font.engineHandle.resident->faceName);
        PDIprintfAt(at.name, y + line, "is similar to %.*s", FONT_NAME(font));
    }

    void print_columns(const FONT &font, int position, int set) const
    {
        PDIprintfAt(left, y, "%7d%s", position, font.Temporary ? " T" : "");
        print_name(font);
        // A set of 0 leaves the column blank. A set for which the lookup gives no index above 0
        // shows its number and letter, such as 11U.
        if (CHARSET index = PDI1symsetLookup(set, false); set && index > 0)
            PDIprintfAt(at.set, y, "%12s", PDI1symsetName(index));
        else if (set)
            PDIprintfAt(at.set, y, "%11d%c", PDIsymbolSetNumber(set), PDIsymbolSetLetter(set));
        PDIprintfAt(at.style, y, "%4d", font.style);
        PDIprintfAt(at.weight, y, "%4d", font.weight);
    }

    // `size` is the part of the sequence that gives pitch and height.
    void print_selection(const FONT &font, int set, const char *size, int at_y) const
    {
        // With 100 fonts counted below NUMERIC_BASE_ID, last_unnumbered is 99 and the font with
        // number 5 is shown as #104. Other fonts show their ID.
        int number =
            font.ID >= NUMERIC_BASE_ID ? last_unnumbered + font.FontID.name.numericID : font.ID;
        PDIprintfAt(left, at_y, "#%d", number);
        // In the sequence, s1p asks for proportional spacing and s0p for fixed, hence the
        // negation. The capital T ends the combined parameters.
        PDIprintfAt(at.name, at_y, "\256Esc\257(%d%c\256Esc\257(s%dp%s%ds%db%dT",
                    PDIsymbolSetNumber(set), PDIsymbolSetLetter(set), !font.spacingFixed, size,
                    font.style, font.weight, font.typeface);
    }

    void PDIfontListScalable(const FONT &font, int position)
    {
        // A bound font has to be asked for with its own set. For others the sequence and the
        // sample use Roman-8.
        int set = font.bound ? font.symbolSet : SYMSET_ROMAN8;
        auto picture =
            std::ranges::find(picture_samples, FRSfamilyOf(font.typeface), &samples::family);
        const samples &text =
            picture == std::end(picture_samples) || font.isSoft() ? scalable_samples : *picture;

        start_row(usual_ascent);
        print_columns(font, position, font.bound && font.isSoft() ? set : 0);
        // The sequence goes two lines down because the second name of a resident font takes the
        // line between.
        print_selection(font, set, font.spacingFixed ? "\256pitch\257h" : "\256size\257v",
                        y + 2 * line);
        use_font(font.ID, 12, set);
        PDIfontListSample(at.sample, y, text.first);
        PDIfontListSample(at.sample, y + second_sample, text.second);
        y += scalable_row_height;
    }

    void PDIfontListBitmap(const FONT &font, int position, int set)
    {
        // The stored values count the font's dots as the device's. For a 300 dpi font on a 600 dpi
        // page, 30 dots are stored as 1/20 inch, which is 20 per inch, and 20 * 300 / 600 gives
        // the true 10. Heights shrink alike, so points are multiplied by 600 / 300. A pitch of 0
        // must not reach the division.
        double pitch = font.pitch > 0 ? font.charsPerInch() * font.xres / PDI1res.x : 0;
        double points = font.points() * PDI1res.y / font.yres;
        char size[64];
        if (font.spacingFixed)
            std::snprintf(size, sizeof size, "%.2fh%.2fv", pitch, points);
        else
            std::snprintf(size, sizeof size, "%.2fv", points);

        auto [ascent, descent] = extent_of(font);
        // The second sample has to clear the first: a font that reaches 1500 up and 600 down gets
        // 2100 between the baselines.
        int distance = std::max(ascent + descent, line);
        start_row(ascent);
        print_columns(font, position, set);
        if (font.spacingFixed)
            PDIprintfAt(at.pitch, y, "%5.2f", pitch);
        else
            PDIprintfAt(at.pitch, y, " P.S.");
        PDIprintfAt(at.points, y, "%5.2f", points);
        print_selection(font, set, size, y + line);
        use_font(font.ID, 12, set);
        PDIprintfAt(at.sample, y, "%s", bitmap_samples.first);
        PDIprintfAt(at.sample, y + distance, "%s", bitmap_samples.second);
        y += descent + distance + line;
    }

    // How far its characters reach above and below the baseline.
    static std::pair<int, int> extent_of(const FONT &font)
    {
        // A dot of a 300 dpi font is 7200 / 300 = 24 piu. With yOffset 40 and height 50, a
        // character reaches 960 up and 240 down, so the usual descent of 300 stays.
        int ascent = usual_ascent, descent = usual_descent, dot = PIU_PER_INCH / font.yres;
        font.tbheads.forEach([&](int, const DLCharacter *character) {
            bool sideways = font.Rot == RotLeft;
            // The bitmaps of a RotLeft font lie on their side, so up is toward negative x and the
            // width is the extent across the line.
            int top = sideways ? -character->xOffset : character->yOffset;
            ascent = std::max(ascent, top * dot);
            descent =
                std::max(descent, ((sideways ? character->width : character->height) - top) * dot);
        });
        return {std::min(ascent, section_room), std::min(descent, section_room)};
    }

    void print_notices()
    {
        // The eight notices take 8 * 1200 = 9600, well within this room.
        if (page_length - y < notice_room)
            new_page();
        else
            y += 2 * line;
        use_font(main_font, 8.5);
        for (const char *notice : notices) {
            PDIprintfAt(left, y, "%s", notice);
            y += line;
        }
    }

    // Courier Bold, the line printer font, and the first bold sans-serif font.
    const int main_font = find_resident([](const FONT &font) {
        return FRSfamilyOf(font.typeface) == FRS_FAMILY_COURIER && font.weight == bold &&
               font.style == 0;
    });
    const int tiny_font = find_resident(
        [](const FONT &font) { return FRSfamilyOf(font.typeface) == FRS_FAMILY_LINE_PRINTER; });
    const int title_font = find_resident([](const FONT &font) {
        return font.scalable && font.weight >= bold && !font.italic && !font.serif;
    });
    const int last_unnumbered = count_unnumbered() - 1;  // numbered fonts are counted from here
    const int page_length;
    int page_number = 1, y = 0;
    const char *title = "";
    columns at{};
};

}  // namespace

void PDIfontList()
{
    PDIcondff();
    PDI1reset();
    PDIcopycount(1);
    PDIorient(0);
    PDIipoint page = PDI1getPageExtent();
    if (page.x < least_page_width) {
        DBGwarn(DBGPDI1FONTS, "\aYo!  Human!  Paper size too small for font dump!\n");
        return;
    }
    // Half an inch stays free on the right: a page 61200 wide gets its margin at 57600.
    PDIsetrmargin(page.x - PIU_PER_INCH / 2);
    font_list(page.y).print();
}
