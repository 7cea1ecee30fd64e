#include "machine/panel/panel_verbs.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>

#include "machine/core/true_time.h"
#include "machine/engine/paper_path.h"
#include "machine/engine/sheet_files.h"
#include "machine/operator/operator.h"
#include "machine/panel/panel_controller.h"
#include "machine/panel/panel_reader.h"

namespace machine {
namespace {

using answer = printer_operator::answer;
using arguments = printer_operator::arguments;

// The codes are those of common/panel/link/panel_keys.h.
struct panel_button {
    const char *name;
    std::uint8_t code;
    std::uint8_t held_code;  // after a second; 0: the key has none
};

constexpr panel_button buttons[] = {
    {"power", 1, 0},  {"copy", 5, 0},  {"id", 8, 0},    {"bill", 2, 0}, {"scan", 4, 0},
    {"menu", 12, 0},  {"up", 13, 14},  {"down", 6, 15}, {"ok", 7, 0},   {"back", 9, 0},
    {"start", 10, 0}, {"stop", 11, 0}, {"wifi", 3, 16},
};
constexpr unsigned most_presses = 100;

constexpr nanoseconds still_time = 300ms;  // without a change, the panel counts as still

constexpr const char *lamp_names[panel_controller::lamp_count] = {
    "first", "copy", "scan", "sleep", "wifi", "ready", "error", "last"};
constexpr unsigned sleep_lamp = 3;  // in lamp_names
// What is said of a lamp that isn't off, by its state less lamp_on.
constexpr const char *lamp_states[] = {"", " blinks slowly", " blinks", " blinks fast"};

bool is_still(const panel_controller &panel)
{
    return true_now() - panel.last_change() >= still_time;
}

bool is_lit(const panel_controller &panel, unsigned lamp)
{
    return panel.lamp(lamp) >= panel_controller::lamp_on;
}

std::string describe_lamps(const panel_controller &panel)
{
    std::string text;
    for (unsigned lamp = 0; lamp < panel_controller::lamp_count; ++lamp) {
        int state = panel.lamp(lamp) - panel_controller::lamp_on;
        if (state >= 0 && state < std::ssize(lamp_states))
            text += (text.empty() ? "" : ", ") + std::string{lamp_names[lamp]} + lamp_states[state];
    }
    return "lamps: " + (text.empty() ? "off" : text) + "\n";
}

std::string describe(const panel_controller &panel)
{
    return read_panel_line(panel, 0) + "\n" + read_panel_line(panel, 1) + "\n" +
           describe_lamps(panel);
}

const panel_button *find_button(const std::string &name)
{
    auto button = std::ranges::find(buttons, name, &panel_button::name);
    return button == std::end(buttons) ? nullptr : button;
}

// --- pressing

struct key_press {
    const panel_button *button;
    unsigned count = 1;
    bool is_held = false;  // once, for a second

    std::uint8_t code() const { return is_held ? button->held_code : button->code; }
};

void carry_out(panel_controller &panel, const key_press &given)
{
    if (given.is_held)
        return panel.hold(given.button->held_code);
    for (unsigned i = 0; i < given.count; ++i)
        panel.press(given.button->code);
}

// The words are several keys, or one with a count or "long". Empty when they aren't, and then the
// complaint may say why.
std::vector<key_press> read_keys(arguments words, std::string &complaint)
{
    std::vector<key_press> keys;
    if (std::ranges::all_of(words, find_button)) {
        for (const std::string &word : words)
            keys.push_back({find_button(word)});
        return keys;
    }
    key_press one{find_button(words[0])};
    if (words.size() != 2 || !one.button)
        return {};
    if (words[1] == "long") {
        one.is_held = true;
        if (one.button->held_code == 0) {
            complaint = "Only up, down and wifi can be held.\n";
            return {};
        }
        return {one};
    }
    const char *end = words[1].data() + words[1].size();
    auto [rest, error] = std::from_chars(words[1].data(), end, one.count);
    if (error != std::errc{} || rest != end || one.count < 1 || one.count > most_presses)
        return {};
    return {one};
}

// Presses keys as a person does who reads the display: each when it has an effect. He wakes the
// printer, and waits until a notice has gone, or the screen of a finished job. A notice that stays
// until a key is pressed gets one of its own.
class panel_user {
public:
    panel_user(const firmware_signs &signs, const paper_path &paper, panel_controller &panel,
               std::vector<key_press> keys)
        : signs_{signs}, paper_{paper}, panel_{panel}, keys_{std::move(keys)}
    {
        begin_to_look();
    }

    // Returns whether it is over. Call it until then.
    bool go_on()
    {
        bool is_done = next_ == keys_.size();
        bool has_effect = panel_.is_read() && (is_done || signs_.heeds_key(keys_[next_].code()));
        if (!has_effect)
            obstructed_ = true_now();
        if (is_done)
            return true_now() - obstructed_ >= (is_still(panel_) ? still_time : longest_change);
        if (true_now() - obstructed_ >= still_time) {
            carry_out(panel_, keys_[next_++]);
            begin_to_look();
            return false;
        }
        // A job that still delivers sheets isn't a finished one.
        bool job_goes_on =
            !has_effect && signs_.shows_work() && paper_.sheets_delivered() != sheets_;
        if (job_goes_on || true_now() - begun_ >= patience) {
            complaint_ = "The panel shows \"" + read_panel_line(panel_, 0) +
                         "\", and doesn't take the key \"" + keys_[next_].button->name + "\".\n";
            return true;
        }
        if (!has_effect && true_now() - helped_ >= time_to_change)
            help();
        return false;
    }

    const std::string &complaint() const { return complaint_; }

private:
    static constexpr std::chrono::seconds patience = 10s;       // until the next key has an effect
    static constexpr std::chrono::seconds time_to_change = 2s;  // for the display, before help()
    // How long to wait for a still display after the last key: it may count sheets without end.
    static constexpr std::chrono::seconds longest_change = 2s;

    void begin_to_look()
    {
        begun_ = obstructed_ = true_now();
        sheets_ = paper_.sheets_delivered();
    }

    // Wakes the printer, or presses a notice away.
    void help()
    {
        const char *key = is_lit(panel_, sleep_lamp) ? "power"
                          : signs_.keeps_notice()    ? "back"
                                                     : nullptr;
        if (!key)
            return;
        helped_ = true_now();
        panel_.press(find_button(key)->code);
    }

    const firmware_signs &signs_;
    const paper_path &paper_;
    panel_controller &panel_;
    std::vector<key_press> keys_;
    std::size_t next_ = 0;

    nanoseconds begun_;       // to look for the next key
    unsigned long sheets_;    // that were out then
    nanoseconds obstructed_;  // when the key last had no effect
    nanoseconds helped_ = true_now() - time_to_change;
    std::string complaint_;
};

answer press(const firmware_signs &signs, const paper_path &paper, panel_controller &panel,
             arguments words)
{
    std::string complaint;
    std::vector<key_press> keys = read_keys(words, complaint);
    if (keys.empty())
        return {answer::refused, complaint};
    auto person = std::make_shared<panel_user>(signs, paper, panel, std::move(keys));
    return {.is_over = [person] { return person->go_on(); },
            .complaint = [person] { return person->complaint(); },
            .sight = [&panel] { return describe(panel); }};
}

// Passes the keys on as they are, and doesn't wait.
answer tap(panel_controller &panel, arguments words)
{
    std::string complaint;
    std::vector<key_press> keys = read_keys(words, complaint);
    for (const key_press &each : keys)
        carry_out(panel, each);
    return {keys.empty() ? answer::refused : answer::done, complaint};
}

// --- looking

// Each character shows two columns and four rows of pixels, with a bit for each dot.
std::string draw_in_braille(const panel_controller &panel)
{
    constexpr char32_t without_dots = 0x2800;
    constexpr unsigned dot_bits[4][2] = {{0x01, 0x08}, {0x02, 0x10}, {0x04, 0x20}, {0x40, 0x80}};
    std::string text;
    for (unsigned y = 0; y < panel_controller::height; y += 4) {
        for (unsigned x = 0; x < panel_controller::width; x += 2) {
            unsigned shown = 0;
            for (unsigned i = 0; i < 8; ++i)
                shown |= panel.is_dark(x + i % 2, y + i / 2) ? dot_bits[i / 2][i % 2] : 0;
            append_utf8(text, without_dots | shown);
        }
        text += "\n";
    }
    return text;
}

// The display, enlarged, within a white edge. Returns 0, or the host's error number.
int save_picture(const panel_controller &panel, const std::string &file)
{
    constexpr unsigned scale = 4, edge = sheet::unprintable_edge;
    constexpr unsigned shown_width = panel_controller::width * scale;
    sheet picture{{shown_width + 2 * edge, panel_controller::height * scale + 2 * edge}};
    for (unsigned y = 0; y < panel_controller::height * scale; ++y) {
        std::array<std::uint8_t, shown_width / 8> row = {};
        for (unsigned x = 0; x < shown_width; ++x)
            row[x / 8] |= panel.is_dark(x / scale, y / scale) << (7 - x % 8);
        picture.print_row(edge, edge + y, row, shown_width);
    }
    return write_png(picture, file);
}

answer look(const panel_controller &panel, arguments words)
{
    if (words.size() > 1)
        return {answer::refused};
    if (words.empty())
        return {answer::done, describe(panel)};
    if (words[0] == "braille")
        return {answer::done, draw_in_braille(panel) + "\n" + describe_lamps(panel)};
    if (int error = save_picture(panel, words[0]); error != 0)
        return {answer::refused, words[0] + ": " + std::strerror(error) + "\n"};
    return {answer::done};
}

// A number of sheets is the print engine's part of this order.
answer wait(const firmware_signs &signs, const panel_controller &panel, arguments words)
{
    if (words.empty())
        return {.is_over = [&signs] { return !signs.shows_work(); }};
    std::string text = words[0];
    for (const std::string &word : words.subspan(1))
        text += " " + word;
    if (text.find_first_not_of("0123456789 ") == text.npos)
        return {answer::refused};
    return {.is_over = [&panel, text] { return describe(panel).find(text) != text.npos; }};
}

std::string key_names()
{
    std::string names;
    for (const panel_button &button : buttons)
        names += (names.empty() ? "" : "|") + std::string{button.name};
    return names;
}

}  // namespace

void add_panel_verbs(printer_operator &person, panel_controller &panel, const paper_path &paper)
{
    person.add({"press", key_names() + "... | KEY COUNT | KEY long",
                "press keys of the panel, and say what it shows then",
                [&](arguments words) { return press(person.signs, paper, panel, words); }});
    person.add({"tap", "KEY... | KEY COUNT | KEY long", "",
                [&](arguments words) { return tap(panel, words); }});
    person.add({"wait", "TEXT", "until the panel shows it, such as jam",
                [&](arguments words) { return wait(person.signs, panel, words); }});
    person.add({"panel", "[braille | FILE.png]",
                "say what the panel shows, draw it, or save a picture of it",
                [&](arguments words) { return look(panel, words); }});
}

}  // namespace machine
