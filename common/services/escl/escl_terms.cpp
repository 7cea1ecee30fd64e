/*
 * Describes what the glass and the feeder can scan, and turns a posted ScanSettings document into
 * the settings of a job. The reading is driven by tables: each row names an element, the words it
 * may hold, and a function that stores the resulting code or number in one field. The document is
 * parsed into a tree, each row's element is looked up in it, and its text is translated and
 * stored. Nothing is reported as an error; a field without a usable element keeps its default. The
 * reader doesn't compare the values with the limits given here; that is left to whoever creates
 * the job.
 */
#include "common/services/escl/escl_terms.h"

#include <algorithm>
#include <charconv>

namespace {

// --- what the scanner offers

constexpr escl_format formats[] = {escl_pdf, escl_jpeg};

constexpr escl_color platen_colors[] = {escl_rgb24, escl_gray8, escl_black_and_white};
constexpr int platen_resolutions[] = {75, 150, 300, 600};
constexpr const char *platen_channels[] = {"Red", "Blue", "Green", "NTSC"};
constexpr const char *platen_renderings[] = {"Halftone", "Threshold"};

constexpr escl_color adf_colors[] = {escl_black_and_white, escl_gray8, escl_rgb24};
constexpr int adf_resolutions[] = {75, 150, 300};
constexpr const char *adf_channels[] = {"Red", "Blue"};
constexpr const char *adf_renderings[] = {"Threshold", "Halftone"};

// --- the elements of ScanSettings

constexpr xml_name scan(std::string_view name)
{
    return {escl_scan_namespace, name};
}

constexpr xml_name pwg(std::string_view name)
{
    return {escl_pwg_namespace, name};
}

// A text that isn't a number counts as 0.
std::int32_t to_number(std::string_view text)
{
    // from_chars() leaves this 0 when the text has no leading number or one too large for 32 bits.
    // It accepts a minus sign and ignores what follows the digits, so "300 dpi" gives 300 and
    // "-75" gives -75.
    std::int32_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// The field is a template argument, so each instance is a plain function that fits the pointer in
// a table row. The cast gives the value the field's own type, be it an enumeration or an integer.
template <auto member>
void store(ippscan_settings_t &settings, std::int32_t value)
{
    settings.*member = static_cast<std::remove_reference_t<decltype(settings.*member)>>(value);
}

struct setting {
    xml_name element;
    escl_keywords keywords;  // the value is the word's index; without words it is a number
    void (*store)(ippscan_settings_t &settings, std::int32_t value);
};

constexpr escl_keywords number{};
// Code 0 has no word, so only the exact text "TRUE" stores something, namely 1.
constexpr const char *duplex_words[] = {nullptr, "TRUE"};

using settings_t = ippscan_settings_t;
// Of the intents, only the first two are taken over.
constexpr setting settings_elements[] = {
    {scan("Intent"), escl_keywords{escl_intents, 2}, store<&settings_t::intent>},
    {scan("DocumentFormatExt"), escl_formats, store<&settings_t::document_format>},
    {pwg("DocumentFormat"), escl_formats, store<&settings_t::document_format>},
    {pwg("InputSource"), escl_input_sources, store<&settings_t::input_source>},
    {scan("XResolution"), number, store<&settings_t::x_resolution>},
    {scan("YResolution"), number, store<&settings_t::y_resolution>},
    {scan("ColorMode"), escl_color_modes, store<&settings_t::color_mode>},
    {scan("ColorSpace"), escl_color_spaces, store<&settings_t::color_space>},
    {scan("Duplex"), duplex_words, store<&settings_t::duplex>},
};

// The elements of the first region. A missing one is 0.
constexpr setting region_elements[] = {
    {pwg("Height"), number, store<&settings_t::height>},
    {pwg("Width"), number, store<&settings_t::width>},
    {pwg("XOffset"), number, store<&settings_t::x_offset>},
    {pwg("YOffset"), number, store<&settings_t::y_offset>},
};

void read(const xml_element_t &element, const setting &setting, ippscan_settings_t &settings)
{
    if (setting.keywords.empty())
        return setting.store(settings, to_number(element.text));
    // The index of the matching word is the code: "RGB24" is stored as 2. Codes without a word are
    // null and must be skipped, since a text can't be compared with a null pointer. If no word
    // matches, nothing is stored and the field keeps its value.
    for (std::size_t code = 0; code < setting.keywords.size(); ++code) {
        if (setting.keywords[code] && element.text == setting.keywords[code])
            setting.store(settings, static_cast<std::int32_t>(code));
    }
}

}  // namespace

// In inches, the glass takes from 0.4 x 0.4 up to 8.5 x 11.83 (2550 / 300 and 3550 / 300). New
// jobs are clamped to these limits.
const escl_input_caps escl_platen_caps{
    .min_width = 120,
    .max_width = 2550,
    .min_height = 120,
    .max_height = 3550,
    .max_optical_resolution = 600,
    .profile = {.name = "",
                .color_modes = platen_colors,
                .formats = formats,
                .resolutions = platen_resolutions,
                .ccd_channels = {platen_channels, "NTSC"},
                .binary_renderings = {platen_renderings, "Threshold"}}};

// The feeder takes sheets of up to 14 inches (4200 / 300), but offers no more than 300 dpi.
const escl_input_caps escl_adf_caps{.min_width = 120,
                                    .max_width = 2550,
                                    .min_height = 120,
                                    .max_height = 4200,
                                    .max_optical_resolution = 300,
                                    .profile = {.name = "p2",
                                                .color_modes = adf_colors,
                                                .formats = formats,
                                                .resolutions = adf_resolutions,
                                                .ccd_channels = {adf_channels, "Red"},
                                                .binary_renderings = {adf_renderings, "Halftone"}}};

ippscan_settings_t eSCL_GetScanJobInfo(std::string_view document)
{
    ippscan_settings_t settings;
    xml_tree tree = parseXmlBuffer(document);
    // Rows are applied in the order of the table. DocumentFormatExt and DocumentFormat write the
    // same field, so when both hold known words, the later row, DocumentFormat, wins.
    for (const setting &row : settings_elements) {
        if (const xml_element_t *element = getFirstElementByTagname(tree.get(), row.element))
            read(*element, row, settings);
    }
    // If there is no region at all, the four fields keep the defaults of the settings.
    const xml_element_t *regions = getFirstElementByTagname(tree.get(), pwg("ScanRegions"));
    if (regions && !regions->children.empty()) {
        for (const setting &row : region_elements) {
            // Once there is a region, its fields start from 0 and not from their defaults, so a
            // width that was left out is 0 here. The clamping of a new job then raises it to the
            // minimum of 120.
            row.store(settings, 0);
            if (const xml_element_t *element =
                    getFirstElementByTagname(regions->children[0].get(), row.element))
                read(*element, row, settings);
        }
    }
    return settings;
}
