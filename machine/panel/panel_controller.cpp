#include "machine/panel/panel_controller.h"

#include <algorithm>
#include <cctype>
#include <numeric>

#include "machine/core/true_time.h"

namespace machine {
namespace {

constexpr pin request_pin{0, 5};  // low: a key waits
constexpr pin reset_pin{1, 23};

enum command : std::uint8_t {
    set_lamps = 0x01,
    set_pixels = 0x02,
    tell_version = 0x04,
    read_key = 0x80,
    begin_update = 0xA0,
    begin_short_update = 0xA1,
    end_of_firmware = 0xA2,
    end_update = 0xA3,
    sleep = 0xB0,  // accepted, without any effect here
};

// What the controller reports while it takes new firmware.
enum progress : std::uint8_t {
    update_ready = 0xA4,
    update_continues = 0xA5,
    update_is_finished = 0xA6,
    update_begins_again = 0xA7,
};

// Reported like keys.
constexpr std::uint8_t code_released = 17;  // a held key was let go
constexpr std::uint8_t code_restarted = 254;

constexpr char first_version[] = "1.5.0.0";  // until other firmware is stored
constexpr std::size_t version_size = sizeof first_version - 1;

constexpr std::size_t header_size = 3;  // command and length

// A frame with the pixels of one line of text.
constexpr std::size_t page_place = 4;  // the first of the line's two pages of eight rows: 0 or 2
constexpr std::size_t pixels_start = 6;
constexpr std::size_t pixels_size = 256;

constexpr nanoseconds start_time = 20ms;
constexpr nanoseconds hold_time = 1s;
constexpr nanoseconds request_pause = 1ms;  // the pin is high between two keys

}  // namespace

panel_controller::panel_controller(board_pins &pins, stored_bytes &firmware)
    : pins_{pins}, firmware_{firmware}
{
    pins_.bank(reset_pin.bank).on_write([this] { watch_reset(); });
    restart();
}

void panel_controller::watch_reset()
{
    bool was_reset = is_reset_;
    is_reset_ = pins_.is_output(reset_pin) && !pins_.get(reset_pin);
    if (was_reset && !is_reset_)
        restart();
}

void panel_controller::restart()
{
    pixels_.fill(0);
    lamps_.fill(lamp_off);
    last_change_ = true_now();
    is_updating_ = false;
    keys_ = {code_restarted};
    pins_.set(request_pin, true);
    ask_.after(start_time);
}

void panel_controller::request_attention()
{
    pins_.set(request_pin, keys_.empty());
}

void panel_controller::press(std::uint8_t code)
{
    keys_.push_back(code);
    if (!ask_.pending())
        request_attention();
}

void panel_controller::hold(std::uint8_t code)
{
    held_code_ = code;
    held_.after(hold_time);
}

void panel_controller::let_go()
{
    press(held_code_);
    press(code_released);
}

void panel_controller::select()
{
    received_.clear();
}

std::uint16_t panel_controller::exchange(std::uint16_t frame)
{
    if (is_reset_)
        return spi_silence;
    std::uint8_t given = received_.empty() ? 0 : answer();
    received_.push_back(static_cast<std::uint8_t>(frame));
    return given;
}

// The bytes before the check byte.
std::size_t panel_controller::checked_size() const
{
    switch (received_[0]) {
    case set_lamps:
        return header_size + lamp_count;
    case set_pixels:
        return pixels_start + pixels_size;
    default:
        return header_size;
    }
}

bool panel_controller::is_intact() const
{
    std::size_t size = checked_size();
    return received_.size() > size && std::accumulate(received_.begin(), received_.begin() + size,
                                                      0, std::bit_xor{}) == received_[size];
}

// How many bytes come in before a key's code goes out: the question, its check byte, and a zero
// while the controller accepts it. During an update, the code already goes out with the check byte.
std::size_t panel_controller::key_place() const
{
    return is_updating_ ? header_size : header_size + 2;
}

// What goes out while the next byte comes in.
std::uint8_t panel_controller::answer() const
{
    if (received_[0] == read_key && received_.size() == key_place())
        return keys_.empty() ? 0 : keys_.front();
    std::size_t frame_size = checked_size() + 1;
    if (is_updating_ || received_.size() < frame_size)
        return 0;
    if (received_.size() == frame_size)
        return is_intact();
    std::size_t place = received_.size() - frame_size - 1;
    if (received_[0] == tell_version && place < version_size)
        return static_cast<std::uint8_t>(version()[place]);
    return 0;
}

void panel_controller::deselect()
{
    if (received_.size() <= header_size)
        return;
    std::uint8_t command = received_[0];
    if (command == read_key) {
        if (received_.size() <= key_place() || !is_intact() || keys_.empty())
            return;
        keys_.pop_front();
        last_change_ = true_now();
        pins_.set(request_pin, true);
        ask_.after(request_pause);
    } else if (command >= begin_update && command <= end_update) {
        update(command);
    } else if (is_intact()) {
        obey();
    }
}

void panel_controller::obey()
{
    if (received_[0] == set_pixels) {
        show();
    } else if (received_[0] == set_lamps) {
        std::copy_n(received_.begin() + header_size, lamp_count, lamps_.begin());
        last_change_ = true_now();
    }
}

// Cells of eight columns follow each other, each with its upper and then its lower eight rows.
void panel_controller::show()
{
    constexpr unsigned cell = 8;
    std::size_t first_page = received_[page_place] & 2;
    for (std::size_t i = 0; i < pixels_size; ++i) {
        std::size_t page = first_page + i / cell % 2;
        std::size_t column = i / (2 * cell) * cell + i % cell;
        pixels_[page * width + column] = received_[pixels_start + i];
    }
    last_change_ = true_now();
}

void panel_controller::report(std::uint8_t progress)
{
    keys_ = {progress};
    pins_.set(request_pin, true);
    ask_.after(request_pause);
}

// The command that began the update also brings the firmware, part by part.
void panel_controller::update(std::uint8_t command)
{
    if (command == end_update) {
        is_updating_ = false;
    } else if (!is_updating_) {
        is_updating_ = true;
        new_firmware_.clear();
        report(update_ready);
    } else if (command == end_of_firmware) {
        bool fits = new_firmware_.size() >= version_size && new_firmware_.size() <= firmware_size;
        if (fits)
            firmware_.change(0, std::as_bytes(std::span{new_firmware_}));
        new_firmware_.clear();
        report(fits ? update_is_finished : update_begins_again);
        if (!fits)
            keys_.push_back(update_ready);
    } else {
        new_firmware_.insert(new_firmware_.end(), received_.begin() + header_size, received_.end());
        report(update_continues);
    }
}

std::string panel_controller::version() const
{
    std::string stored(version_size, '\0');
    std::ranges::transform(firmware_.get().first(version_size), stored.begin(),
                           [](std::byte each) { return static_cast<char>(each); });
    for (std::size_t i = 0; i < version_size; ++i) {
        if (i % 2 == 0 ? !std::isdigit(static_cast<unsigned char>(stored[i])) : stored[i] != '.')
            return first_version;
    }
    return stored;
}

}  // namespace machine
