#include "common/settings/oid/oid_cmd.h"

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"

namespace {

int print_result(int result)
{
    if (result != 0)
        cmd_printf("result %d\n", result);
    return result == 0 ? CMD_OK : CMD_ERROR;
}

int print_string(oid_t oid, std::uint32_t index)
{
    char text[1024];
    int result = oid_get_string(oid, index, text, sizeof text);
    if (result == 0)
        cmd_printf("\"%s\"\n", text);
    return result;
}

int print_number(oid_t oid, std::uint32_t index)
{
    std::uint32_t number;
    int result = oid_get_uint32(oid, index, &number);
    if (result == 0)
        cmd_printf("%u (0x%x)\n", number, number);
    return result;
}

int print_bytes(oid_t oid, std::uint32_t index)
{
    std::byte bytes[1024];
    std::uint32_t length = sizeof bytes;
    int result = oid_get_bytearray(oid, index, bytes, &length);
    if (result == 0)
        cmd_hex_dump(bytes, length, cmd_dump_bytes, cmd_dump_hex);
    return result;
}

int get(int argc, char **argv)
{
    std::uint32_t oid, index = 0;
    if (argc < 2 || argc > 3 || str_to_u32(argv[1], &oid) != 0 ||
        (argc == 3 && str_to_u32(argv[2], &index) != 0))
        return CMD_USAGE_ERROR;
    switch (oid_get_type(oid)) {
    case OID_TYPE_STRING:
        return print_result(print_string(oid, index));
    case OID_TYPE_UINT32:
        return print_result(print_number(oid, index));
    case OID_TYPE_BYTEARRAY:
        return print_result(print_bytes(oid, index));
    }
    return print_result(OID_ERROR);
}

int set(int argc, char **argv)
{
    std::uint32_t oid, index, number;
    if (argc != 4 || str_to_u32(argv[1], &oid) != 0 || str_to_u32(argv[2], &index) != 0)
        return CMD_USAGE_ERROR;
    if (oid_get_type(oid) == OID_TYPE_STRING)
        return print_result(oid_set_string(oid, index, argv[3]));
    if (str_to_u32(argv[3], &number) != 0)
        return CMD_USAGE_ERROR;
    return print_result(oid_set_uint32(oid, index, number));
}

const char *type_name(oid_type_t type)
{
    switch (type) {
    case OID_TYPE_STRING:
        return "string";
    case OID_TYPE_UINT32:
        return "number";
    case OID_TYPE_BYTEARRAY:
        return "bytes";
    }
    return "?";
}

int list(int, char **)
{
    oid_list([](const oid_callback_entry_t &entry) {
        cmd_printf("0x%08x  %-6s  %s%s\n", entry.oid, type_name(oid_get_type(entry.oid)),
                   entry.get ? "read " : "", entry.set ? "write" : "");
    });
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"oid", "settings and status by number", nullptr, nullptr, nullptr},
    {"oid list", "list the numbers that have an owner", "", nullptr, list, cmd_harmless},
    {"oid get", "show a value", "<oid> [<index>]", nullptr, get},
    {"oid set", "change a number or a text", "<oid> <index> <value>", nullptr, set},
};

}  // namespace

void oid_cmd_init()
{
    cmd_register_all(commands);
}
