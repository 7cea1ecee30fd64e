#include "common/panel/link/panel_update.h"

#include <algorithm>
#include <array>
#include <bit>

#include "common/base/bytes/byte_order.h"
#include "common/base/memory/memory.h"
#include "common/panel/display/panel_display.h"
#include "common/panel/link/panel_bus.h"
#include "common/panel/link/panel_link.h"
#include "common/panel/screens/firmware_screens.h"
#include "common/system/pipes/acl.h"
#include "common/system/pipes/connect_mgr.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t largest_image = 0x10000;

constexpr std::size_t packet_size = 128;
constexpr std::size_t short_image = 2048;
constexpr std::uint32_t answer_timeout_ticks = 1000;
constexpr unsigned most_starts = 3;  // of the same image, which the controller may want again

enum command : std::uint8_t {
    CMD_UPDATE = 0xA0,        // begins an update, and brings each packet of the image
    CMD_UPDATE_SHORT = 0xA1,  // the same, for images of up to `short_image`
    CMD_SENT = 0xA2,          // behind the last packet
    CMD_FINISH_ACK = 0xA3,    // after CMD_UPDATE_FINISH
};

enum answer : std::uint8_t {
    CMD_NONE = 0,
    CMD_UPDATE_READY = 0xA4,    // for the first packet
    CMD_CONTINUE_ACK = 0xA5,    // for the next one
    CMD_UPDATE_FINISH = 0xA6,   // the image is stored
    CMD_UPDATE_RESTART = 0xA7,  // the image once more: CMD_UPDATE_READY follows
};

// --- to the controller. The bus is held. Frames with a `command` have no check byte. The question
// for an answer has one, and the answer comes in while that goes out.

void send_command(command code)
{
    const std::uint8_t frame[] = {code, 0, 1, 0};  // one byte of data, always 0
    panel_spi_transfer(frame);
}

void send_packet(command code, std::span<const std::uint8_t> data)
{
    std::array<std::uint8_t, panel_header_size + packet_size> frame = {
        code, 0, static_cast<std::uint8_t>(data.size())};
    std::ranges::copy(data, &frame[panel_header_size]);
    panel_spi_transfer({frame.data(), panel_header_size + data.size()});
}

// Sends the next packet, or says that there is none. Returns what is left of the image.
std::span<const std::uint8_t> send_next(command start, std::span<const std::uint8_t> rest)
{
    const std::size_t size = std::min(rest.size(), packet_size);
    if (size == 0)
        send_command(CMD_SENT);
    else
        send_packet(start, rest.first(size));
    return rest.subspan(size);
}

// CMD_NONE when the controller is silent for too long.
answer wait_for_answer()
{
    static constexpr std::uint8_t question[] = {panel_tells_key, 0x00, 0x01,
                                                panel_tells_key ^ 0x01};
    for (std::uint32_t i = 0; i < answer_timeout_ticks; ++i) {
        tx_thread_sleep(1);
        if (!panel_asks_for_attention())
            continue;
        if (std::uint8_t code = panel_spi_transfer(question)[panel_header_size]; code != CMD_NONE)
            return static_cast<answer>(code);
    }
    return CMD_NONE;
}

// --- from the host

struct image_block {
    mem_owner<std::uint8_t> bytes;
    std::uint32_t size = 0;
    std::uint8_t parity = 0;

    std::span<const std::uint8_t> get() const { return {bytes.get(), size}; }
};

bool read_whole(IOReg *pipe, void *to, std::uint32_t size)
{
    return pipe->read(pipe, to, size, pipe_read_all) == static_cast<int>(size);
}

bool read_image(IOReg *pipe, image_block &image)
{
    std::uint32_t length = 0;
    if (!read_whole(pipe, &length, sizeof length))
        return false;
    image.size = le32_to_cpu(length);
    dbg_printf("pnl_fw_update: update_length: ---> %d bytes\n", image.size);
    if (image.size == 0 || image.size > largest_image)
        return false;
    image.bytes.reset(static_cast<std::uint8_t *>(mem_malloc(image.size)));
    if (!image.bytes) {
        dbg_printf("pnl_fw_update: -->Malloc memery failed\n");
        return false;
    }
    return read_whole(pipe, image.bytes.get(), image.size) && read_whole(pipe, &image.parity, 1);
}

bool parity_fits(const image_block &image, char panel_type)
{
    unsigned ones = 0;
    for (std::uint8_t byte : image.get())
        ones += std::popcount(byte);
    switch (panel_type) {
    case '5':
        return image.parity == ones % 2;
    case '7':
        return image.parity == 1 - ones % 2;
    default:
        return true;  // isn't checked
    }
}

// The third character of the panel's present version tells its type. Types 6 and 8 take no update.
bool panel_takes(const image_block &image)
{
    char type = panel_fw_version_text()[0] ? panel_fw_version_text()[2] : '\0';
    if (type == '6' || type == '8') {
        dbg_printf("4IN1 panel %d,abort update\n", type);
        return false;
    }
    if (!parity_fits(image, type)) {
        dbg_printf("The data error %d\n", type);
        return false;
    }
    return true;
}

void say(panel_text top, panel_text bottom)
{
    lcd_show_lines_direct(panel_text_get(top), panel_text_get(bottom));
}

int run_update(IOReg *pipe, const std::uint8_t *, std::uintptr_t)
{
    bool is_done = FW_update_confirm() == 0 && pnl_fw_update(pipe) == 1;
    acl_send_status(pipe, acl_panel_update, is_done);
    return is_done ? 0 : -1;
}

}  // namespace

bool panel_link_update(std::span<const std::uint8_t> image)
{
    panel_bus_guard guard;
    const command start = image.size() <= short_image ? CMD_UPDATE_SHORT : CMD_UPDATE;
    std::span<const std::uint8_t> rest = image;
    unsigned starts = 1;
    send_command(start);
    for (;;) {
        switch (wait_for_answer()) {
        case CMD_NONE:
            return false;
        case CMD_UPDATE_READY:
            rest = send_next(start, image);
            break;
        case CMD_CONTINUE_ACK:
            rest = send_next(start, rest);
            break;
        case CMD_UPDATE_FINISH:
            send_command(CMD_FINISH_ACK);
            return true;
        case CMD_UPDATE_RESTART:
            if (starts == most_starts)
                return false;
            ++starts;
            rest = image;
            break;
        }
    }
}

int FW_update_confirm()
{
    return firmware_screens_ask(panel_text::ask_update_firmware) ? 0 : -1;
}

int FW_download_confirm()
{
    return firmware_screens_ask(panel_text::ask_download_firmware) ? 0 : -1;
}

int pnl_fw_update(IOReg *pipe)
{
    image_block image;
    if (!read_image(pipe, image) || !panel_takes(image)) {
        firmware_screens_end(panel_text::update_cancelled);
        return 0;
    }
    panel_link_stop_for_upgrade();
    say(panel_text::firmware_update, panel_text::no_shutdown);
    bool is_done = panel_link_update(image.get());
    dbg_printf(is_done ? "mini52--->update finish now, please reboot printer\n"
                       : "mini52--->update failed\n");
    say(is_done ? panel_text::update_done : panel_text::firmware_update_failed,
        panel_text::please_restart);
    return is_done;
}

void panel_update_init()
{
    acl_register_cmd(acl_panel_update, run_update, 0);
}
