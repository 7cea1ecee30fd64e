#include "machine/panel/panel_verbs.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>

#include "machine/engine/sheet_files.h"
#include "machine/operator/operator.h"
#include "machine/panel/panel_controller.h"
#include "machine/panel/panel_reader.h"

namespace machine {
namespace {

using answer = printer_operator::answer;
using arguments = printer_operator::arguments;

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

constexpr nanoseconds still_time = 300ms;

constexpr const char *lamp_names[panel_controller::lamp_count] = {
    "first", "copy", "scan", "sleep", "wifi", "ready", "error", "last"};
constexpr const char *lamp_states[] = {"", " blinks slowly", " blinks", " blinks fast"};

// All keys have been read, and the display has been still since.
bool is_settled(const panel_controller &panel)
{
    return panel.is_read() && now() - panel.last_change() >= still_time;
}

std::string describe_lamps(const panel_controller &panel)
{
    constexpr std::uint8_t lamp_on = 2;
    std::string text;
    for (unsigned lamp = 0; lamp < panel_controller::lamp_count; ++lamp) {
        unsigned state = panel.lamp(lamp) - lamp_on;
        if (state < std::size(lamp_states))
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

answer press(panel_controller &panel, arguments words)
{
    constexpr answer::outcome refused = answer::refused;
    answer pressed{.is_over = [&panel] { return is_settled(panel); },
                   .sight = [&panel] { return describe(panel); }};
    if (!words.empty() && std::ranges::all_of(words, find_button)) {
        for (const std::string &word : words)
            panel.press(find_button(word)->code);
        return pressed;
    }
    const panel_button *button = words.size() == 2 ? find_button(words[0]) : nullptr;
    if (!button)
        return {refused};
    unsigned count = 1;
    if (words[1] == "long") {
        if (button->held_code == 0)
            return {refused, "Only up, down and wifi can be held.\n"};
        panel.hold(button->held_code);
        count = 0;
    } else {
        const char *end = words[1].data() + words[1].size();
        auto [rest, error] = std::from_chars(words[1].data(), end, count);
        if (error != std::errc{} || rest != end || count < 1 || count > most_presses)
            return {refused};
    }
    for (unsigned i = 0; i < count; ++i)
        panel.press(button->code);
    return pressed;
}

// Two columns and four rows of pixels a character.
std::string draw_in_braille(const panel_controller &panel)
{
    constexpr unsigned dots[4][2] = {{0x01, 0x08}, {0x02, 0x10}, {0x04, 0x20}, {0x40, 0x80}};
    std::string text;
    for (unsigned y = 0; y < panel_controller::height; y += 4) {
        for (unsigned x = 0; x < panel_controller::width; x += 2) {
            unsigned shown = 0;
            for (unsigned i = 0; i < 8; ++i)
                shown |= panel.is_dark(x + i % 2, y + i / 2) ? dots[i / 2][i % 2] : 0;
            text += {'\xE2', static_cast<char>(0xA0 | shown >> 6),
                     static_cast<char>(0x80 | (shown & 0x3F))};
        }
        text += "\n";
    }
    return text;
}

// The display, enlarged, within a white edge.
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

std::string key_names()
{
    std::string names;
    for (const panel_button &button : buttons)
        names += (names.empty() ? "" : "|") + std::string{button.name};
    return names;
}

}  // namespace

void add_panel_verbs(printer_operator &person, panel_controller &panel)
{
    person.add({"press", key_names() + "... | KEY COUNT | KEY long",
                "press keys of the panel, and say what it shows then",
                [&](arguments words) { return press(panel, words); }});
    // For who doesn't want to wait.
    person.add({"tap", "KEY... | KEY COUNT | KEY long", "", [&](arguments words) {
                    answer pressed = press(panel, words);
                    return answer{pressed.result, pressed.text};
                }});
    person.add({"panel", "[braille | FILE.png]",
                "say what the panel shows, draw it, or save a picture of it",
                [&](arguments words) { return look(panel, words); }});
}

}  // namespace machine
