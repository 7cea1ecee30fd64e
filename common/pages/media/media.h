// media.h: the paper sizes and types that the printer knows. Lengths are in hundredths of a
// millimetre, and the width is that of the edge which enters the printer first.
#pragma once

#include <cstdint>

// The codes are those that drivers send.
enum media_size_t : std::uint32_t {
    media_size_default = 0,  // whatever the print settings say
    media_letter = 1,
    media_legal = 5,
    media_executive = 7,
    media_a4 = 9,
    media_a5 = 11,
    media_jis_b5 = 13,
    media_folio_alias = 14,  // not in the table: it prints as media_folio
    media_envelope_10 = 20,
    media_envelope_dl = 27,
    media_envelope_c5 = 28,
    media_envelope_c6 = 31,
    media_iso_b5 = 34,
    media_envelope_monarch = 37,
    media_japanese_postcard = 43,
    media_a6 = 70,
    media_custom = 256,  // not in the table: the page has its own dimensions
    media_folio = 258,
    media_16k = 264,
};

// The life counters of pages, in the order of their OIDs. Each page adds to the total and to the
// counter of its size.
enum page_counter : std::uint8_t {
    pages_total,
    pages_a5,
    pages_a4_letter,
    pages_legal_folio,
    pages_b5_executive,
    pages_other,
    page_counter_count,
};

enum media_type_t : std::uint16_t {
    media_type_default = 0,  // whatever the print settings say
    media_type_plain = 1,
    media_type_transparency = 2,
    media_type_envelope = 259,
    media_type_heavy = 260,
    media_type_labels = 261,
    media_type_thin = 263,  // the panel's; network clients have no name for it
    media_type_light = 264,
    media_type_cardstock = 283,
    media_type_extra_heavy = 286,
    media_type_thick = 289,
    media_type_any = 600,  // "unknown" to WSD clients; prints like media_type_default
};

struct media_dims {
    std::uint32_t width = 0;
    std::uint32_t height = 0;

    bool operator==(const media_dims &) const = default;
};

constexpr media_dims media_custom_min{9842, 14605};
constexpr media_dims media_custom_max{21590, 33020};

constexpr std::uint32_t media_units_per_inch = 2540;
constexpr std::uint32_t print_dots_per_inch = 600;
// The engine prints nothing this close to an edge of the paper.
constexpr std::uint32_t print_margin_dots = 96;

// Both round to the nearest.
constexpr std::uint32_t media_to_dots(std::uint32_t length)
{
    return (length * print_dots_per_inch + media_units_per_inch / 2) / media_units_per_inch;
}
constexpr std::uint32_t media_from_dots(std::uint32_t dots, std::uint32_t dpi = print_dots_per_inch)
{
    return static_cast<std::uint32_t>((std::uint64_t{dots} * media_units_per_inch + dpi / 2) / dpi);
}
// The scanner's unit. Rounds down.
constexpr std::int32_t media_to_hundredths_of_an_inch(std::uint32_t length)
{
    return static_cast<std::int32_t>(length * 100 / media_units_per_inch);
}

// --- sizes

// All that the printer knows of a size. What needs a fact about the papers takes it from here.
struct media_size_row {
    media_size_t code;
    const char *name;      // short and in lower case: the operator's word for it
    const char *pwg_name;  // the self-describing name of IPP and the other network protocols
    const char *label;     // what people read on the web pages
    media_dims dims;
    page_counter counter;
};

// Network clients see the sizes in this order.
// clang-format off
constexpr media_size_row media_sizes[] = {
    {media_letter,            "letter",    "na_letter_8.5x11in",       "Letter",            {21590, 27940}, pages_a4_letter},
    {media_legal,             "legal",     "na_legal_8.5x14in",        "Legal",             {21590, 35560}, pages_legal_folio},
    {media_executive,         "executive", "na_executive_7.25x10.5in", "Executive",         {18415, 26670}, pages_b5_executive},
    {media_folio,             "folio",     "na_foolscap_8.5x13in",     "Folio",             {21590, 33020}, pages_legal_folio},
    {media_a4,                "a4",        "iso_a4_210x297mm",         "A4",                {21000, 29700}, pages_a4_letter},
    {media_a5,                "a5",        "iso_a5_148x210mm",         "A5",                {14800, 21000}, pages_a5},
    {media_jis_b5,            "jis-b5",    "jis_b5_182x257mm",         "B5 (JIS)",          {18200, 25700}, pages_b5_executive},
    {media_envelope_10,       "com10",     "na_number-10_4.125x9.5in", "Envelope No. 10",   {10477, 24130}, pages_other},
    {media_envelope_monarch,  "monarch",   "na_monarch_3.875x7.5in",   "Envelope Monarch",  {9842, 19050},  pages_other},
    {media_envelope_c5,       "c5",        "iso_c5_162x229mm",         "Envelope C5",       {16200, 22900}, pages_other},
    {media_envelope_dl,       "dl",        "iso_dl_110x220mm",         "Envelope DL",       {11000, 22000}, pages_other},
    {media_iso_b5,            "iso-b5",    "iso_b5_176x250mm",         "B5 (ISO)",          {17600, 25000}, pages_b5_executive},
    {media_a6,                "a6",        "iso_a6_105x148mm",         "A6",                {10500, 14800}, pages_other},
    {media_japanese_postcard, "hagaki",    "jpn_hagaki_100x148mm",     "Japanese postcard", {10000, 14800}, pages_other},
    {media_envelope_c6,       "c6",        "iso_c6_114x162mm",         "Envelope C6",       {11400, 16200}, pages_other},
    {media_16k,               "16k",       "om_16k_195x270mm",         "16K",               {19500, 27000}, pages_other},
};
// clang-format on

// Null for a code that isn't in the table.
constexpr const media_size_row *media_size_find(std::uint32_t code)
{
    for (const media_size_row &row : media_sizes) {
        if (row.code == code)
            return &row;
    }
    return nullptr;
}

int media_size_table_count();
// The code of a row, or -1 past the table.
int media_size_table_code_at(int index);
// Returns 0, or -1 when the code isn't in the table.
int media_size_table_get_dims(std::uint32_t code, std::uint32_t *width, std::uint32_t *height);
bool media_size_is_known(std::uint32_t code);
// A short name in lower case, such as "a4"; "custom" for a code that isn't in the table.
const char *media_size_name(std::uint32_t code);

// The nearest size of the table within 2 mm on both sides, or media_custom.
media_size_t media_size_match(media_dims dims);
// Whether the tray takes it as a custom size, give or take 2 mm.
bool media_custom_fits(media_dims dims);

// --- types

// The table has the types that network clients may choose, media_type_default among them.
int media_type_table_count();
// The code of a row, or 0xFFFF past the table.
std::uint16_t media_type_table_at(int index);
// Whether the type is in the table, or is media_type_thin.
bool media_type_is_known(std::uint32_t code);
