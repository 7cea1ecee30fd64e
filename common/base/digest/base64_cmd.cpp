// base64_cmd.cpp: the "base64" commands.
#include <cstring>

#include "common/base/digest/base64.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "kits/board/bus.h"

namespace {

// The sink for encode(): each character goes straight into the command's result, so no buffer has
// to hold the whole text.
void append_character(std::uint8_t ch, void *)
{
    cmd_append_result("%c", ch);
}

int encode(int argc, char **argv)
{
    std::uint32_t address, length;
    if (argc != 3 || str_to_u32(argv[1], &address) != 0 || str_to_u32(argv[2], &length) != 0)
        return CMD_USAGE_ERROR;
    base64_input from{bus_pointer<const std::uint8_t>(address), length};
    base64_encode_stream(base64_read_memory, &from, append_character, nullptr);
    return CMD_OK;
}

int decode(int argc, char **argv)
{
    // The room of 0 is only a start value; it isn't used unless <maxlen> was given.
    std::uint32_t address, room = 0;
    if (argc < 3 || str_to_u32(argv[2], &address) != 0 ||
        (argc > 3 && str_to_u32(argv[3], &room) != 0))
        return CMD_USAGE_ERROR;
    if (address == 0) {
        cmd_append_result("Destination address may not be zero!\n");
        return CMD_ERROR;
    }
    base64_input from{reinterpret_cast<const std::uint8_t *>(argv[1]), std::strlen(argv[1])};
    // Without <maxlen> the room is -1, which means no limit. A <maxlen> of 0 writes nothing, yet
    // the text is still checked and its length reported.
    base64_output to{bus_pointer<std::uint8_t>(address), argc > 3 ? static_cast<int>(room) : -1};
    int length = base64_decode_stream(base64_read_memory, &from, base64_write_memory, &to);
    // Groups before the invalid character have been written by now, as far as there was room, and
    // they stay in memory.
    if (length < 0) {
        cmd_append_result("Invalid base64 data\n");
        return CMD_ERROR;
    }
    // Bytes that found no room count too: "Zm9v" with a <maxlen> of 2 writes two bytes and reports
    // 3.
    cmd_append_result("%d", length);
    return CMD_OK;
}

// The first entry has no function and only describes the group. The other two name theirs last,
// and their usage texts must match the order in which encode() and decode() read argv.
constexpr cmd_definition commands[] = {
    {"base64", "Commands for encoding or decoding base64 data", nullptr, nullptr, nullptr},
    {"base64 encode", "Encode a block of data into base64", "<src addr> <len>",
     "This command produces a base64 encoded block of data. It encodes the data located at the "
     "address <src addr> for <len> number of bytes.",
     encode},
    {"base64 decode", "Decode a block of base64 data", "<base64 string> <dst addr> [<maxlen>]",
     "This command decodes the base 64 string and stores the result in memory. It will write at "
     "most <maxlen> bytes to memory starting at the address given by <dst addr>. If <maxlen> is "
     "not specified then the amount of data written is governed solely by the length of the input "
     "string. This command's result is the number of bytes produced as output.",
     decode},
};

}  // namespace

void base64_cmd_register()
{
    cmd_register_all(commands);
}
