// engine_verbs.cpp: what the operator can be told to do with the print engine.
#include <algorithm>
#include <array>
#include <charconv>

#include "common/pages/media/media.h"
#include "machine/core/true_time.h"
#include "machine/engine/print_engine.h"
#include "machine/operator/operator.h"

namespace machine {
namespace {

using answer = printer_operator::answer;
using arguments = printer_operator::arguments;

const answer done{answer::done};
const answer wrong_usage{answer::refused};

constexpr std::chrono::seconds quiet_time = 1s;
constexpr unsigned highest_mm = 1000;  // above the limits of the tray, and safe to convert to dots

// A row of the tables below: the word the operator gives, and what it selects. find() and
// names_of() work on any table of such rows.
template <typename Value>
struct named {
    std::string_view name;
    Value value;
};

// Takes millimetres and gives dots, the unit in which sizes are compared and loaded here.
constexpr paper_size mm(double width, double length)
{
    return {dots_of_mm(width), dots_of_mm(length)};
}

// Built at compile time from media_sizes, so a size added there can be loaded by name with no
// change here. The dimensions are divided by 100 to get millimetres: 21000 by 29700 gives 210 by
// 297.
constexpr auto papers = [] {
    std::array<named<paper_size>, std::size(media_sizes)> papers{};
    std::ranges::transform(media_sizes, papers.begin(), [](const media_size_row &size) {
        constexpr double units_per_mm = 100;
        return named<paper_size>{
            size.name, mm(size.dims.width / units_per_mm, size.dims.height / units_per_mm)};
    });
    return papers;
}();

constexpr named<jam_place> jams[] = {
    {"feed", jam_place::feed},
    {"middle", jam_place::middle},
    {"top", jam_place::top},
    {"exit", jam_place::exit},
};

// The empty optional stands for no cartridge at all.
constexpr named<std::optional<cartridge::kind>> cartridges[] = {
    {"out", std::nullopt},
    {"new", cartridge::kind::fresh},
    {"low", cartridge::kind::low},
    {"empty", cartridge::kind::empty},
    {"foreign", cartridge::kind::foreign},
};

// The lambdas capture nothing, so they convert to plain function pointers and all rows have one
// type. A fault in a part that repair() doesn't reset yet needs a line there as well.
constexpr named<void (*)(print_engine &)> faults[] = {
    {"fuser", [](print_engine &e) { e.fuser().set_fault(fuser::fault::heater_dead); }},
    {"triac", [](print_engine &e) { e.fuser().set_fault(fuser::fault::heater_stuck_on); }},
    {"thermistor", [](print_engine &e) { e.fuser().set_fault(fuser::fault::thermistor_open); }},
    {"laser", [](print_engine &e) { e.laser().set_fault(laser_unit::fault::mirror_never_locks); }},
    {"diode", [](print_engine &e) { e.laser().set_fault(laser_unit::fault::diode_dead); }},
    {"motor", [](print_engine &e) { e.drive().set_broken(true); }},
};

// Gives a pointer into the table itself, or null if no row has exactly this name. The pointer is
// good as long as the table is, so the table must not be a temporary.
const auto *find(const auto &table, std::string_view name)
{
    auto found = std::ranges::find(table, name, [](const auto &row) { return row.name; });
    return found == std::end(table) ? nullptr : &found->value;
}

std::string names_of(const auto &table)
{
    std::string text;
    // The separator goes before each name but the first, as in "feed|middle|top|exit".
    for (const auto &row : table)
        text.append(text.empty() ? "" : "|").append(row.name);
    return text;
}

std::optional<unsigned> parse_count(std::string_view text)
{
    unsigned count;
    auto [end, error] = std::from_chars(text.begin(), text.end(), count);
    // The whole text must be the number: "12mm" stops at the m and is refused. An empty text, a
    // minus sign or a number too large for unsigned gives an error, and count, which may then be
    // unset, isn't read.
    return error == std::errc{} && end == text.end() ? std::optional{count} : std::nullopt;
}

// A name, or millimetres as in "100x150".
std::optional<paper_size> parse_paper(std::string_view text)
{
    if (const paper_size *size = find(papers, text))
        return *size;
    std::size_t cross = text.find('x');
    if (cross == text.npos)
        return std::nullopt;
    // "100x150" is cut at index 3 into "100" and "150". With a second x, as in "100x150x2", the
    // length isn't a number and the text is refused.
    auto width = parse_count(text.substr(0, cross)), length = parse_count(text.substr(cross + 1));
    // The order matters: the numbers must exist before they are compared, and be within highest_mm
    // before mm() converts them to dots.
    if (!width || !length || *width > highest_mm || *length > highest_mm ||
        !print_engine::takes(mm(*width, *length)))
        return std::nullopt;
    return mm(*width, *length);
}

answer load(print_engine &engine, arguments words)
{
    if (words.size() == 1 && words[0] == "auto") {
        // No stack at all means endless paper, which describe_tray() shows as "auto".
        engine.load(std::nullopt);
        return done;
    }
    // The count is judged before the size, so a missing or malformed one gives the usage answer,
    // and the list of sizes comes only when the size alone is wrong. A count of 0 is accepted and
    // leaves the tray empty.
    std::optional<unsigned> count = words.size() == 2 ? parse_count(words[1]) : std::nullopt;
    if (!count)
        return wrong_usage;
    std::optional<paper_size> size = parse_paper(words[0]);
    if (!size) {
        auto text = [](unsigned width, unsigned length) {
            return std::to_string(width) + "x" + std::to_string(length);
        };
        return {answer::refused, "The tray takes " + names_of(papers) + ", or " +
                                     text(print_engine::least_width, print_engine::least_length) +
                                     " to " +
                                     text(print_engine::most_width, print_engine::most_length) +
                                     " (millimetres).\n"};
    }
    engine.load({{*size, *count}});
    return done;
}

// Does the work with the cover open, and leaves the cover as it was.
template <typename Work>
void reach_inside(print_engine &engine, Work work)
{
    bool was_open = engine.cover_is_open();
    engine.set_cover_open(true);
    work();
    engine.set_cover_open(was_open);
}

// Resets every part that the faults table can break, then clears the path. It leaves the cover to
// its caller, which runs it within reach_inside().
void repair(print_engine &engine)
{
    engine.fuser().set_fault(fuser::fault::none);
    engine.laser().set_fault(laser_unit::fault::none);
    engine.drive().set_broken(false);
    engine.clear_path();
}

answer wait(print_engine &engine, arguments words)
{
    if (words.empty()) {
        // The test runs after this function has returned, so it holds the time of asking by value
        // and the engine's clock by reference. The quiet second counts from the later of the
        // request and the start of the rest: if the clock has rested since second 10 and the
        // request comes at 50, the wait ends at 51; if work then goes on until 53, it ends at 54.
        return {.is_over = [&clock = engine.clock(), asked = true_now()] {
            return clock.rests() && true_now() - std::max(asked, clock.rests_since()) >= quiet_time;
        }};
    }
    std::optional<unsigned> count = words.size() == 1 ? parse_count(words[0]) : std::nullopt;
    if (!count)
        return wrong_usage;
    // Compares with the engine's own count, not with the sheets since the request: if 3 are out
    // already, "wait 3" is over at once.
    return {.is_over = [&engine, count] { return engine.path().sheets_delivered() >= *count; }};
}

std::string describe_tray(const std::optional<print_engine::paper_stack> &tray)
{
    if (!tray)
        return "auto";
    if (tray->count == 0)
        return "empty";
    // Looks for the size, not the word that was used to load it: paper given in millimetres gets a
    // name if its dots equal a named size, and otherwise reads like "50 custom".
    auto paper = std::ranges::find(papers, tray->size, &named<paper_size>::value);
    return std::to_string(tray->count) + " " +
           std::string{paper == std::end(papers) ? "custom" : paper->name};
}

std::string describe_cartridge(const cartridge &which)
{
    if (!which.is_fitted())
        return "out";
    // A foreign cartridge is shown as such, without its percentage.
    return which.is_foreign() ? "foreign" : std::to_string(which.percent_left()) + "%";
}

std::string describe(print_engine &engine)
{
    auto on_off = [](bool on) { return on ? "on" : "off"; };
    std::string text;
    auto line = [&](const char *name, const std::string &value) {
        text += std::string{name} + ": " + value + "\n";
    };
    line("tray", describe_tray(engine.tray()));
    line("cover", engine.cover_is_open() ? "open" : "closed");
    line("cartridge", describe_cartridge(engine.cartridge()));
    line("sheets inside", std::to_string(engine.path().sheets_inside()));
    line("sheets delivered", std::to_string(engine.path().sheets_delivered()));
    line("motor", on_off(engine.drive().turns()));
    line("heater", on_off(engine.heater_is_on()));
    line("laser", on_off(engine.laser().shines()));
    line("high voltage", on_off(engine.high_voltage_is_on()));
    return text;
}

// A verb whose one argument is a name from the table.
template <typename Value, std::size_t count, typename Action>
printer_operator::verb choice_verb(const char *name, const named<Value> (&table)[count],
                                   const char *help, Action action)
{
    // The verb keeps a reference to the table, so the table must live as long as the verb; those
    // above last as long as the program. The action is copied. Usage text and lookup come from the
    // same rows, so a new row is enough to add a choice.
    return {name, names_of(table), help, [&table, action](arguments words) {
                const Value *chosen = words.size() == 1 ? find(table, words[0]) : nullptr;
                if (!chosen)
                    return wrong_usage;
                action(*chosen);
                return done;
            }};
}

}  // namespace

// The verbs hold the engine by reference, so it must outlive their use by the operator.
void add_engine_verbs(printer_operator &person, print_engine &engine)
{
    person.add({"load", "SIZE COUNT | auto", "fill the tray; auto: endless paper of the right size",
                [&](arguments words) { return load(engine, words); }});
    // An empty stack, since std::nullopt would mean endless paper instead.
    person.add(
        plain_verb("unload", "empty the tray", [&] { engine.load(print_engine::paper_stack{}); }));
    person.add(plain_verb("open", "open the cover", [&] { engine.set_cover_open(true); }));
    person.add(plain_verb("close", "close it", [&] { engine.set_cover_open(false); }));
    person.add(choice_verb("jam", jams, "have the next sheet get stuck there",
                           [&](jam_place place) { engine.path().jam_next(place); }));
    person.add(plain_verb("clear", "take out stuck paper; a closed cover is opened and closed",
                          [&] { reach_inside(engine, [&] { engine.clear_path(); }); }));
    person.add(choice_verb("cartridge", cartridges, "take the cartridge out, or fit another",
                           [&](auto kind) { engine.change_cartridge(kind); }));
    person.add(choice_verb("break", faults, "have that part fail",
                           [&](auto cause_fault) { cause_fault(engine); }));
    person.add(plain_verb("repair", "mend all parts, and clear",
                          [&] { reach_inside(engine, [&] { repair(engine); }); }));
    person.add({"wait", "[COUNT]", "until no job is at work, or COUNT sheets are out",
                [&](arguments words) { return wait(engine, words); }});
    person.add({"show", "", "say what the engine looks like", [&](arguments words) {
                    return words.empty() ? answer{answer::done, describe(engine)} : wrong_usage;
                }});
}

}  // namespace machine
