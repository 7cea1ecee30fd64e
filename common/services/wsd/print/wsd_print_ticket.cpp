/*
 * Writes the printer's choices for a document as XML, once as defaults and once as lists of
 * allowed values, and checks a client's ticket against the same lists. One table, ticket_rows,
 * drives all three, so an element is offered and checked by one rule. The lists are built anew on
 * each call from the product's configuration and the media tables, and nothing is cached here.
 */
#include "common/services/wsd/print/wsd_print_ticket.h"

#include <algorithm>
#include <vector>

#include "common/base/debug/assert.h"
#include "common/pages/media/media.h"
#include "common/services/wsd/print/wsd_print.h"
#include "common/services/wsd/wsd_config.h"
#include "common/services/wsd/wsd_elements.h"
#include "common/services/wsd/wsd_log.h"

namespace {

using words = std::vector<std::string>;
using capabilities = wsd_print_capabilities_t;

// Sizes for which the product has no name are left out, so clients are never offered them.
words supported_media_sizes()
{
    words names;
    for (const media_size_row &size : media_sizes) {
        if (const char *name = wsd_oem_media_size_name(size.code))
            names.emplace_back(name);
    }
    return names;
}

words supported_media_types()
{
    words names;
    for (int i = 0; i < media_type_table_count(); ++i) {
        if (const char *name = wsd_oem_media_type_name(media_type_table_at(i)))
            names.emplace_back(name);
    }
    return names;
}

// The list is a template argument, so each field of the configuration gets a plain function of its
// own, which fits the table's `allowed` pointer.
template <auto list>
words listed()
{
    auto all = wsd_oem_get_config().print.*list;
    return {all.begin(), all.end()};
}

words supported_resolutions()
{
    return {std::to_string(wsd_oem_get_config().print.resolution)};
}

// Comes from the tray settings and not from the allowed list. A size without a name gives "any".
std::string default_size()
{
    return wsd_print_size_name(wsd_print_get_trays().default_media_size);
}

std::string default_type()
{
    return wsd_print_type_name(wsd_print_get_trays().default_media_type);
}

// Rows must use this very array and not a literal of the same text, because write_ticket_rows
// compares groups by their address.
constexpr char number_up[] = "NumberUp";

// A row for each element of "DocumentProcessing".
struct ticket_row {
    const char *group;  // the element around it and its neighbours: number_up, or null
    const char *name;
    // A function and not a list, so that the constant table can refer to values that are known
    // only at run time.
    words (*allowed)();
    std::string (*preset)() = nullptr;  // else the first that is allowed
    bool is_pair = false;               // the value holds for the width and the height
};

// The order here is the order of the elements in the XML. Rows of one group must stand together,
// or the group's element would be written twice.
constexpr ticket_row ticket_rows[] = {
    {nullptr, "MediaSizeName", supported_media_sizes, default_size},
    {nullptr, "MediaType", supported_media_types, default_type},
    {nullptr, "MediaColor", listed<&capabilities::media_colors>},
    // The product's list of these is empty, so the default is 0.
    {number_up, "PagesPerSheet", listed<&capabilities::pages_per_sheet>,
     [] { return std::string{"0"}; }},
    {number_up, "Direction", listed<&capabilities::directions>},
    {nullptr, "Orientation", listed<&capabilities::orientations>},
    {.group = nullptr, .name = "Resolution", .allowed = supported_resolutions, .is_pair = true},
    {nullptr, "PrintQuality", listed<&capabilities::qualities>},
    {nullptr, "Sides", listed<&capabilities::sides>},
};

// For a pair the one value is written twice: 600 gives a Width of 600 and a Height of 600 within
// the element.
void write_value(xml_writer &out, const std::string &element, const ticket_row &row,
                 const std::string &value)
{
    out.element(element, [&] {
        if (!row.is_pair)
            return out.add(value);
        out.element("wprt:Width", value);
        out.element("wprt:Height", value);
    });
}

// Calls write(row) for each row, within its group.
template <typename Write>
void write_ticket_rows(xml_writer &out, Write write)
{
    const char *group = nullptr;
    // Closes the old group before it opens the next. NumberUp is opened before PagesPerSheet,
    // stays open for Direction and is closed before Orientation.
    auto change_group = [&](const char *next) {
        if (group == next)
            return;
        if (group)
            out.end(std::string{"wprt:"} + group);
        if (next)
            out.begin(std::string{"wprt:"} + next);
        group = next;
    };
    for (const ticket_row &row : ticket_rows) {
        change_group(row.group);
        write(row);
    }
    // Closes the group of the last row, should it have one.
    change_group(nullptr);
}

// Returns null if the element is missing or, for a grouped row, the group around it.
const xml_element_t *find_ticket_element(const xml_element_t &processing, const ticket_row &row)
{
    const xml_element_t *place = &processing;
    if (row.group)
        place = place->child({wsd_print_namespace, row.group});
    return place ? place->child({wsd_print_namespace, row.name}) : nullptr;
}

// The text must match exactly. For a pair both numbers must be in the list, so 600 by 300 fails
// where only 600 is allowed. An empty list allows nothing.
bool is_allowed(const xml_element_t &element, const ticket_row &row)
{
    words allowed = row.allowed();
    auto has = [&](std::string_view value) { return std::ranges::count(allowed, value) > 0; };
    return row.is_pair ? has(element.child_text({wsd_print_namespace, "Width"})) &&
                             has(element.child_text({wsd_print_namespace, "Height"}))
                       : has(element.text);
}

}  // namespace

tray_config_t wsd_print_get_trays()
{
    tray_config_t trays;
    int result = printvar_get_trayconfig(&trays);
    DBG_ASSERT_VALUE(result == 0, result);
    return trays;
}

std::string wsd_print_size_name(std::uint32_t code)
{
    const char *name = wsd_oem_media_size_name(code);
    if (!name)
        WSD_LOG(LOG_INFO, "NET-WSPRINT: Failed to map mediasize %d to string\n", code);
    return name ? name : "any";
}

std::string wsd_print_type_name(std::uint16_t code)
{
    const char *name = wsd_oem_media_type_name(code);
    if (!name)
        WSD_LOG(LOG_INFO, "NET-WSPRINT: Failed to map mediatype %d to string\n", code);
    return name ? name : "anySupportedType";
}

void wsd_print_get_document_processing(xml_writer &out)
{
    write_ticket_rows(out, [&](const ticket_row &row) {
        // A row without a preset must have at least one allowed value, since front() of an empty
        // list is undefined. PagesPerSheet therefore needs its preset.
        write_value(out, std::string{"wprt:"} + row.name, row,
                    row.preset ? row.preset() : row.allowed().front());
    });
}

// A row with an empty list still gets its element, with nothing in it.
void wsd_print_write_allowed_processing(xml_writer &out)
{
    write_ticket_rows(out, [&](const ticket_row &row) {
        out.element(std::string{"wprt:"} + row.name, [&] {
            for (const std::string &value : row.allowed())
                write_value(out, "wprt:AllowedValue", row, value);
        });
    });
}

void wsd_get_print_ticket(xml_writer &out, const std::string &job_name,
                          const std::string &user_name)
{
    out.element("wprt:JobDescription", [&] {
        out.element("wprt:JobName", job_name);
        out.element("wprt:JobOriginatingUserName", user_name);
    });
    out.element("wprt:JobProcessing", [&] {
        out.element("wprt:Copies", wsd_print_min_copies);
        out.element("wprt:JobFinishings", [&] {
            out.element("wprt:Collate", "false");
            out.element("wprt:JogOffset", "false");
        });
        int max_priority = wsd_oem_get_config().print.max_priority;
        out.element("wprt:Priority", (max_priority - wsd_print_min_priority) / 2);
    });
    out.element("wprt:DocumentProcessing", [&] { wsd_print_get_document_processing(out); });
}

// Returns the name of the first element that the client insists on and cannot have, or null if the
// ticket is acceptable. Unsupported values without MustHonor pass. The name belongs to the
// constant table, so it stays valid.
const char *wsd_print_check_ticket(const xml_element_t &ticket)
{
    const xml_element_t *processing = ticket.child({wsd_print_namespace, "DocumentProcessing"});
    if (!processing)
        return nullptr;
    // Elements of the other rows are not looked at, even if they insist.
    for (std::string_view checked :
         {"Sides", "Direction", "PagesPerSheet", "PrintQuality", "Resolution"}) {
        // The result is used without a test for the end, so each name in the list must have its
        // row in the table.
        const ticket_row &row = *std::ranges::find(ticket_rows, checked, &ticket_row::name);
        const xml_element_t *element = find_ticket_element(*processing, row);
        if (element && wsd_must_honor(*element) && !is_allowed(*element, row))
            return row.name;
    }
    return nullptr;
}
