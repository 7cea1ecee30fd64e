/*
 * Reads, completes and writes scan tickets, driven by one table: row i describes the element whose
 * enumerator is i, and ticket.values[i] holds its value. Reading follows each row's path through
 * the XML and only notes what it finds. Validation then replaces unsupported values and fills in
 * missing ones, and must come before a value is used as an index or written. The two writers go
 * through the table in order and share a helper that opens and closes the surrounding elements.
 */
#include "common/services/wsd/scan/wsd_scan_ticket.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "common/base/text/str.h"
#include "common/services/wsd/wsd_elements.h"
#include "common/services/wsd/wsd_log.h"

namespace {

using element = wsd_scan_element;

// A keyword's index is its value, so the order in these lists counts. That of `input_sources` and
// `colors` must match wsd_scan_source and wsd_scan_color: "Grayscale8" is 1, as is wsd_grayscale.
constexpr const char *formats[] = {"dib"};
constexpr const char *input_sources[] = {"Platen", "ADF"};
constexpr const char *film_scan_modes[] = {"NotApplicable", "ColorSlideFilm", "ColorNegativeFilm",
                                           "BlackandWhiteNegativeFilm"};
constexpr const char *content_types[] = {"Auto", "Text", "Photo", "Mixed"};
constexpr int photo = 2;  // its index there
// "true" isn't supported: it is replaced by index 0, "false", or makes the ticket invalid if the
// client insists. A given "0" is kept, and written back as "0".
constexpr const char *only_false[] = {"false", "0"};
constexpr const char *rotations[] = {"0"};
constexpr const char *colors[] = {"BlackAndWhite1", "Grayscale8", "RGB24"};
constexpr int resolutions[] = {75, 150, 300};
constexpr int max_width = 8500, max_height = 11700;

// Tells what becomes of an element that the client leaves out. Validation fills in a default for
// each of these but `optional`; the last two differ from `always` only when a ticket is written.
enum class presence : std::uint8_t {
    always,           // as its default, if the client leaves it out
    always_insisted,  // then the default carries "MustHonor"
    optional,
    unless_size_is_detected,       // as `always`, but not written beside "DocumentSizeAutoDetect"
    unless_exposure_is_automatic,  // the same beside "AutoExposure"
};

// The full path is split in two because of the mark: in "Resolution/Width" it is on "Resolution",
// and so applies to the height as well.
struct element_row {
    const char *place;  // below "DocumentParameters"
    const char *path;   // its first part carries "MustHonor"
    wsd_scan_choice choice;
    presence when = presence::always;
};

// The slash at the end lets place and path be joined as they are, and makes depth() of the place
// the index of the part that follows it.
constexpr char front[] = "MediaSides/MediaFront/";
constexpr char region[] = "MediaSides/MediaFront/ScanRegion/";

// clang-format off
constexpr element_row rows[] = {
    {"", "Format", {.keywords = formats}},
    {"", "CompressionQualityFactor", {.min = 0, .max = 100}},
    {"", "ImagesToTransfer", {.min = 0, .max = 20, .preset = 1}},
    {"", "InputSource", {.keywords = input_sources, .preset = wsd_platen}},
    {"", "FilmScanMode", {.keywords = film_scan_modes}, presence::optional},
    {"", "ContentType", {.keywords = content_types, .preset = photo}},
    {"", "InputSize/DocumentSizeAutoDetect", {.keywords = only_false}, presence::optional},
    {"", "InputSize/InputMediaSize/Width", {.min = 0, .max = max_width, .preset = max_width}, presence::unless_size_is_detected},
    {"", "InputSize/InputMediaSize/Height", {.min = 0, .max = max_height, .preset = max_height}, presence::unless_size_is_detected},
    {"", "Exposure/AutoExposure", {.keywords = only_false}, presence::optional},
    {"", "Exposure/ExposureSettings/Contrast", {.min = -1000, .max = 1000}, presence::unless_exposure_is_automatic},
    {"", "Exposure/ExposureSettings/Brightness", {.min = -1000, .max = 1000}, presence::unless_exposure_is_automatic},
    {"", "Exposure/ExposureSettings/Sharpness", {.min = -100, .max = 100}, presence::unless_exposure_is_automatic},
    {"", "Scaling/ScalingWidth", {.min = 7, .max = 800, .preset = 100}},
    {"", "Scaling/ScalingHeight", {.min = 7, .max = 800, .preset = 100}},
    {"", "Rotation", {.keywords = rotations}, presence::always_insisted},
    {region, "ScanRegionXOffset", {.min = 0, .max = max_width}},
    {region, "ScanRegionYOffset", {.min = 0, .max = max_height}},
    {region, "ScanRegionWidth", {.min = 1, .max = max_width, .preset = max_width}},
    {region, "ScanRegionHeight", {.min = 1, .max = max_height, .preset = max_height}},
    {front, "ColorProcessing", {.keywords = colors, .preset = wsd_rgb}},
    {front, "Resolution/Width", {.numbers = resolutions, .preset = 300}},
    {front, "Resolution/Height", {.numbers = resolutions, .preset = 300}},
};
// clang-format on
static_assert(std::size(rows) == static_cast<std::size_t>(element::count));

// Calls take(part) for each part of a path, until it returns false.
template <typename Function>
void for_each_part(std::string_view path, Function take)
{
    // For "a/b" this takes "a", then "b". The last part has no slash after it, so both the end and
    // the step are capped at what is left; a slash at the end gives no empty part.
    while (!path.empty()) {
        std::size_t end = std::min(path.find('/'), path.size());
        if (!take(path.substr(0, end)))
            return;
        path.remove_prefix(std::min(end + 1, path.size()));
    }
}

// --- reading

const xml_element_t *find(const xml_element_t *from, std::string_view path)
{
    // Stops at the first part that is missing and returns null. An empty path returns the starting
    // element itself, which is how rows without a place are found directly below the parameters.
    for_each_part(path, [&](std::string_view part) {
        from = from->child({wsd_scan_namespace, part});
        return from != nullptr;
    });
    return from;
}

int read_value(const wsd_scan_choice &choice, std::string_view text)
{
    // Text that is no number becomes unknown_value, which lies outside the limits and lists of the
    // table, so validation treats it like any other unsupported value.
    if (choice.keywords.empty())
        return str_to_number<int>(text).value_or(wsd_scan_ticket::unknown_value);
    // The projection makes this compare the texts; without it, an array of pointers would be
    // compared by address.
    auto found = std::ranges::find(choice.keywords, text,
                                   [](const char *each) { return std::string_view{each}; });
    return found == choice.keywords.end() ? wsd_scan_ticket::unknown_value
                                          : static_cast<int>(found - choice.keywords.begin());
}

wsd_scan_ticket::value_t read_element(const xml_element_t &parameters, const element_row &row)
{
    const xml_element_t *place = find(&parameters, row.place);
    std::string_view path = row.path;
    // The mark is looked up on the first part of the path, the value on the last. For a path
    // without a slash, both are the same element.
    const xml_element_t *marked = place ? find(place, path.substr(0, path.find('/'))) : nullptr;
    const xml_element_t *found = marked ? find(place, path) : nullptr;
    // If any part is missing, the element counts as left out, and a mark on the part above it is
    // dropped too.
    if (!found)
        return {};
    return {.is_given = true,
            .must_honor = wsd_must_honor(*marked),
            .value = read_value(row.choice, found->text)};
}

bool is_replaced(const wsd_scan_ticket &ticket, presence when)
{
    // Being present is what counts, not the value: an "AutoExposure" of "false" also keeps the
    // exposure settings from being written.
    return (when == presence::unless_size_is_detected &&
            ticket.at(element::detects_size).is_given) ||
           (when == presence::unless_exposure_is_automatic &&
            ticket.at(element::auto_exposure).is_given);
}

bool is_automatic(element which)
{
    return which == element::detects_size || which == element::auto_exposure;
}

// --- writing

// Writes elements by their paths: opens and closes what lies around them.
class path_writer {
public:
    explicit path_writer(xml_writer &out) : out_{out} {}
    // Closes what is still open, so the writer must be destroyed before the element around it is
    // ended.
    ~path_writer() { close_down_to(0); }

    // The mark is an attribute of the part with that number, or null.
    void write(const std::string &path, const char *mark, std::size_t marked,
               const std::string &text)
    {
        std::vector<std::string> parts;
        for_each_part(path, [&](std::string_view part) {
            parts.push_back("wscn:" + std::string{part});
            return true;
        });
        // Only the parts that differ are closed and opened. After
        // "MediaSides/MediaFront/ColorProcessing", the path
        // "MediaSides/MediaFront/Resolution/Width" keeps the first two open and begins
        // "Resolution" and "Width". This relies on rows with a common parent standing together in
        // the table; otherwise the parent would be written twice.
        auto same = std::ranges::mismatch(open_, parts).in1 - open_.begin();
        close_down_to(static_cast<std::size_t>(same));
        for (std::size_t i = open_.size(); i < parts.size(); ++i) {
            // A part that is already open can't get the mark any more. "Resolution" thus gets its
            // "MustHonor" from the row of the width, and the height's row adds nothing.
            if (mark && i == marked)
                out_.begin(parts[i], {{mark, "true"}});
            else
                out_.begin(parts[i]);
            open_.push_back(parts[i]);
        }
        out_.add(text);
        // Closes the element itself but leaves its parents open for the next path.
        close_down_to(parts.size() - 1);
    }

private:
    // Ends the innermost element first, as XML requires.
    void close_down_to(std::size_t count)
    {
        while (open_.size() > count) {
            out_.end(open_.back());
            open_.pop_back();
        }
    }

    xml_writer &out_;
    // The names of the open elements, outermost first.
    std::vector<std::string> open_;
};

// "MediaSides/MediaFront/ScanRegion/" has 3 slashes, so 3 is the index of the part that comes
// after it. For a full path without a slash at the end, the result is the index of its last part.
std::size_t depth(std::string_view path)
{
    return static_cast<std::size_t>(std::ranges::count(path, '/'));
}

// A keyword's value is used as an index unchecked, so the ticket must have been validated.
std::string to_text(const wsd_scan_choice &choice, int value)
{
    return choice.keywords.empty() ? std::to_string(value)
                                   : choice.keywords[static_cast<std::size_t>(value)];
}

}  // namespace

bool wsd_scan_choice::allows(int value) const
{
    // Keywords go before numbers, and numbers before limits, because a row with a list leaves
    // `min` and `max` at 0. The limits themselves are allowed values.
    if (!keywords.empty())
        return value >= 0 && static_cast<std::size_t>(value) < keywords.size();
    if (!numbers.empty())
        return std::ranges::find(numbers, value) != numbers.end();
    return value >= min && value <= max;
}

const wsd_scan_choice &wsd_scan_get_choice(wsd_scan_element element)
{
    // `count` is no element and has no row.
    return rows[static_cast<std::size_t>(element)].choice;
}

wsd_scan_ticket wsd_scan_read_ticket(const xml_element_t *ticket)
{
    wsd_scan_ticket read;
    if (!ticket)
        return read;
    if (const xml_element_t *job = ticket->child({wsd_scan_namespace, "JobDescription"})) {
        read.job_name = job->child_text({wsd_scan_namespace, "JobName"});
        read.user_name = job->child_text({wsd_scan_namespace, "JobOriginatingUserName"});
        read.information = job->child_text({wsd_scan_namespace, "JobInformation"});
    }
    // Each row fills the value at its own index; the static_assert above ensures that there are as
    // many rows as values. Without the parameters, each value stays "not given".
    if (const xml_element_t *parameters = ticket->child({wsd_scan_namespace, "DocumentParameters"}))
        std::ranges::transform(rows, read.values.begin(), [&](const element_row &row) {
            return read_element(*parameters, row);
        });
    return read;
}

bool wsd_scan_validate_scan_ticket(wsd_scan_ticket &ticket, const char **detail)
{
    const char *missing = nullptr;
    if (ticket.job_name.empty()) {
        ticket.job_name = "Scan Job";
        missing = "JobName";
    }
    if (ticket.user_name.empty()) {
        ticket.user_name = "Scan User";
        missing = missing ? "JobDescription" : "JobOriginatingUserName";
    }
    if (detail)
        *detail = missing;

    bool is_valid = true;
    // The loop goes on after an unsupported value that the client insists on, so the log names
    // each of them and the ticket is complete even when the result is false.
    for (std::size_t i = 0; i < std::size(rows); ++i) {
        const element_row &row = rows[i];
        wsd_scan_ticket::value_t &value = ticket.values[i];
        // A given value stays if it is allowed, and a missing one only if it is optional. A
        // resolution of 200, for example, isn't in the list and becomes 300.
        if (value.is_given ? row.choice.allows(value.value) : row.when == presence::optional)
            continue;
        if (value.is_given && value.must_honor) {
            WSD_LOG(LOG_INFO, "WSD-SCAN: %s: %s is not supported\n", __func__, row.path);
            is_valid = false;
        }
        // The new value is built before it is assigned, so `value.is_given` still tells whether
        // the client gave the element. A replaced value thus loses its mark, and only a default
        // for a missing element can carry one.
        value = {.is_given = true,
                 .must_honor = !value.is_given && row.when == presence::always_insisted,
                 .value = row.choice.preset};
    }
    return is_valid;
}

wsd_scan_ticket wsd_scan_get_default_ticket()
{
    // The user's name is set beforehand because validation would otherwise put "Scan User"; the
    // job's name is left to validation.
    wsd_scan_ticket ticket{.user_name = "Unknown", .information = "No job information"};
    // Though it is optional, this element is among the defaults.
    ticket.at(element::film_scan_mode).is_given = true;
    wsd_scan_validate_scan_ticket(ticket);
    // Validation marks the default rotation with "MustHonor", which the default ticket isn't meant
    // to carry.
    for (wsd_scan_ticket::value_t &value : ticket.values)
        value.must_honor = false;
    return ticket;
}

void wsd_scan_write_ticket(xml_writer &out, const wsd_scan_ticket &ticket)
{
    out.element("wscn:JobDescription", [&] {
        out.element("wscn:JobName", ticket.job_name);
        out.element("wscn:JobOriginatingUserName", ticket.user_name);
        if (!ticket.information.empty())
            out.element("wscn:JobInformation", ticket.information);
    });
    out.element("wscn:DocumentParameters", [&] {
        // Lives inside the lambda, so that its destructor ends "MediaSides" and the like before
        // "DocumentParameters" is ended.
        path_writer parameters{out};
        for (std::size_t i = 0; i < std::size(rows); ++i) {
            const element_row &row = rows[i];
            const wsd_scan_ticket::value_t &value = ticket.values[i];
            // Validation fills in contrast, brightness and sharpness even beside "AutoExposure",
            // so they have to be left out here; the same goes for the media size.
            if (value.is_given && !is_replaced(ticket, row.when))
                parameters.write(std::string{row.place} + row.path,
                                 value.must_honor ? "wscn:MustHonor" : nullptr, depth(row.place),
                                 to_text(row.choice, value.value));
        }
    });
}

void wsd_scan_set_doc_final_parameters(xml_writer &out, const wsd_scan_ticket &requested,
                                       const wsd_scan_ticket &valid)
{
    path_writer parameters{out};
    for (std::size_t i = 0; i < std::size(rows); ++i) {
        const element_row &row = rows[i];
        // `requested` must be a copy from before the validation, which changes its ticket in
        // place. With the validated ticket in both places, no element would be marked.
        const wsd_scan_ticket::value_t &asked = requested.values[i], &given = valid.values[i];
        // What is automatic is reported as the settings that it led to.
        if (!given.is_given || is_automatic(static_cast<element>(i)))
            continue;
        // A resolution that was left out is marked as a default; one of 200 that became 300 is
        // marked as an override; one of 150 that stayed gets no mark.
        const char *mark = !asked.is_given              ? "wscn:UsedDefault"
                           : asked.value != given.value ? "wscn:Override"
                                                        : nullptr;
        std::string path = std::string{row.place} + row.path;
        // Here the mark belongs on the last part of the path, such as "Width", and not on
        // "Resolution" as with "MustHonor", because each value may have been changed by itself.
        parameters.write(path, mark, depth(path), to_text(row.choice, given.value));
    }
}
