#include "common/pages/modes/print_tables.h"

#include <algorithm>
#include <array>

#include "common/pages/job/print_records.h"
#include "common/pages/modes/print_mode.h"

namespace {

constexpr std::uint32_t full = 255;
constexpr std::uint32_t toner_save_percent = 60;
constexpr std::uint32_t in_every_byte = 0x01010101;

using color_table = std::array<std::uint32_t, color_table_size>;
using tone_curves = std::array<std::uint8_t, plane_colors * tone_curve_size>;

constexpr color_table make_color_table()
{
    auto level = [](std::uint32_t node) {
        return std::min(node % color_table_nodes * (full + 1) / (color_table_nodes - 1), full);
    };
    color_table table{};
    for (std::uint32_t i = 0; i < table.size(); ++i) {
        std::uint8_t light = luminance_of(level(i / color_table_nodes / color_table_nodes),
                                          level(i / color_table_nodes), level(i));
        table[i] = (full - light) * in_every_byte;
    }
    return table;
}

// The engine's dots don't spread, so the curves are straight.
constexpr tone_curves make_tone_curves(std::uint32_t percent)
{
    tone_curves curves{};
    for (std::uint32_t i = 0; i < curves.size(); ++i)
        curves[i] = static_cast<std::uint8_t>(i % tone_curve_size * percent / 100);
    return curves;
}

// Copies leave tones up to that of the copied paper white, and spread the others over the whole of
// the documents' curve.
constexpr tone_curves make_copy_curves(const tone_curves &document, std::uint32_t paper)
{
    tone_curves curves{};
    for (std::uint32_t i = 0; i < curves.size(); ++i) {
        std::uint32_t color = i / tone_curve_size, tone = i % tone_curve_size;
        std::uint32_t spread = tone <= paper ? 0 : (tone - paper) * full / (full - paper);
        curves[i] = document[color * tone_curve_size + spread];
    }
    return curves;
}

struct curve_set {
    constexpr explicit curve_set(const tone_curves &document)
        : for_use{document, make_copy_curves(document, white_paper),
                  make_copy_curves(document, grey_paper)}
    {
    }

    static constexpr std::uint32_t white_paper = 12, grey_paper = 40;
    tone_curves for_use[tone_use_count];
};

struct table_set {
    color_table color = make_color_table();
    curve_set tone{make_tone_curves(100)};
    curve_set toner_save{make_tone_curves(toner_save_percent)};
};

constexpr table_set built_in;

// Downloads overwrite the tables in place, so a page's pointers to them never dangle.
constinit table_set tables;

}  // namespace

const std::uint32_t *print_tables_color_table()
{
    return tables.color.data();
}

const std::uint8_t *print_tables_tone_curves(tone_use use, bool toner_save)
{
    return (toner_save ? tables.toner_save : tables.tone).for_use[use].data();
}

std::uint32_t print_tables_slot_size(std::uint32_t slot)
{
    if (slot == table_slot_color)
        return sizeof tables.color;
    return slot == table_slot_tone || slot == table_slot_toner_save ? tone_curve_size : 0;
}

int print_tables_download(std::uint32_t slot, byte_span table)
{
    if (table.empty() || table.size() != print_tables_slot_size(slot))
        return -1;
    if (slot == table_slot_color) {
        byte_reader in{table};
        std::ranges::generate(tables.color, [&] { return in.be32(); });
        return 0;
    }
    tone_curves curves;
    for (std::uint32_t i = 0; i < curves.size(); ++i)
        curves[i] = table[i % tone_curve_size];
    curve_set &replaced = slot == table_slot_tone ? tables.tone : tables.toner_save;
    replaced = curve_set{curves};
    return 0;
}

void print_tables_discard()
{
    tables = built_in;
}
