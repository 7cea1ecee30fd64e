// scanlib_msg.cpp: the messages of a scan, packed and unpacked.
#include <bit>

#include "common/base/debug/assert.h"
#include "common/scan/manager/scan_messages.h"
#include "common/scan/manager/scanlib.h"

namespace {

constexpr std::uint32_t low_half(std::uint32_t word)
{
    return word & 0xFFFF;
}

void send(MESSAGE message, scan_msg_type type)
{
    message.msgType = type;
    SCANERR err = scanlib_send_client_msg(message);
    DBG_ASSERT_VALUE(err == 0, err);
}

bool is_depth(std::uint32_t bits_per_pixel)
{
    return bits_per_pixel == 24 || (std::has_single_bit(bits_per_pixel) && bits_per_pixel <= 32);
}

}  // namespace

// --- param1: padded pixels, param2: pixels, param3: rows in bits 0 to 15, depth in bits 16 to 23

MESSAGE scan_message_of(const scan_page_size &size)
{
    std::uintptr_t third = low_half(size.rows) | size.bits_per_pixel << 16;
    return {.param1 = size.padded_pixels,
            .param2 = size.pixels,
            .param3 = reinterpret_cast<void *>(third)};
}

scan_page_size scan_page_size_of(const MESSAGE &message)
{
    auto third = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(message.param3));
    return {.padded_pixels = message.param1,
            .pixels = message.param2,
            .rows = low_half(third),
            .bits_per_pixel = third >> 16 & 0xFF};
}

// --- param1: rows in bits 0 to 15, most rows in bits 16 to 31; param2: last buffer in bit 0, page
// side in bit 1, data type in bits 24 to 31

MESSAGE scan_message_of(const scan_rows &rows)
{
    return {.param1 = low_half(rows.rows) | rows.max_rows << 16,
            .param2 = static_cast<std::uint32_t>(rows.type) << 24 |
                      static_cast<std::uint32_t>(rows.page_side) << 1 | rows.last,
            .param3 = rows.data};
}

scan_rows scan_rows_of(const MESSAGE &message)
{
    return {.data = static_cast<std::uint8_t *>(message.param3),
            .rows = low_half(message.param1),
            .max_rows = message.param1 >> 16,
            .type = static_cast<scan_data_type>(message.param2 >> 24),
            .page_side = static_cast<std::uint8_t>(message.param2 >> 1 & 1),
            .last = (message.param2 & 1) != 0};
}

// --- to the client of the running scan

void scanlib_msg_scan_size(const scan_page_size &size)
{
    DBG_ASSERT_TEXT_VALUE("bits_per_pixel", is_depth(size.bits_per_pixel), size.bits_per_pixel);
    DBG_ASSERT_TEXT("pixels_per_row_padded >= pixels_per_row", size.padded_pixels >= size.pixels);
    send(scan_message_of(size), SMSG_SCAN_SIZE);
}

void scanlib_msg_page_start(std::uint8_t page_side)
{
    send({.param1 = page_side}, SMSG_PAGE_START);
}

void scanlib_msg_plane_data(scan_rows &rows)
{
    DBG_ASSERT_TEXT("page_side==0||page_side==1", rows.page_side <= 1);
    DBG_ASSERT_TEXT("num_rows<=max_rows", rows.rows <= rows.max_rows);
    MESSAGE message = scan_message_of(rows);
    rows.data = nullptr;
    send(message, SMSG_PLANE_DATA);
}

void scanlib_msg_page_end(std::uint8_t page_side)
{
    send({.param1 = page_side}, SMSG_PAGE_END);
}

// --- from clients

void scan_send_job_start(MODULE_ID client, scanvar *settings)
{
    MESSAGE message{.msgType = MSG_SCAN_JOBSTART, .param2 = client, .param3 = settings};
    router_send_msg(SCANMANID, &message);
}

void scan_send_job_end(MODULE_ID client)
{
    MESSAGE message{.msgType = MSG_SCAN_JOBEND, .param2 = client};
    router_send_msg(SCANMANID, &message);
}
