// store_commands.cpp: "scan ds": the scan data store.
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/scan/debug/scan_commands.h"
#include "common/scan/support/scands.h"

namespace {

int scan_cmd_ds_dump_cb(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    scands_dump();
    return CMD_OK;
}

// A name that isn't there is an answer and not a failure: CMD_OK, a message and no result. A
// refused name, such as "0bad_name", ends in CMD_ERROR.
int scan_cmd_ds_get_cb(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    std::int32_t value;
    SCANERR scerr = scands_get(argv[1], value);
    if (scerr == SCANERR_NO_ENTRY) {
        cmd_printf("%s get failed; no scands var with that name\n", __func__);
        return CMD_OK;
    }
    if (scerr != SCANERR_NONE) {
        cmd_printf("%s get failed err=%d\n", __func__, scerr);
        return CMD_ERROR;
    }
    cmd_append_result("%lu", value);
    return CMD_OK;
}

int scan_cmd_ds_set_cb(int argc, char **argv)
{
    std::uint32_t value;
    if (argc != 3)
        return CMD_USAGE_ERROR;
    // argv[2] is read only after the count check, and the store stays untouched when it isn't a
    // number.
    if (str_to_u32(argv[2], &value) != 0) {
        cmd_printf("%s invalid integer\n", __func__);
        return CMD_USAGE_ERROR;
    }
    // Keeps the 32 bits, so 4294967295 is stored as -1.
    SCANERR scerr = scands_set(argv[1], static_cast<std::int32_t>(value));
    if (scerr == SCANERR_NONE)
        return CMD_OK;
    cmd_printf("%s set failed err=%d\n", __func__, scerr);
    return CMD_ERROR;
}

// Unlike get, a name that isn't there counts as an error here, with a message of its own.
int scan_cmd_ds_delete_cb(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    SCANERR scerr = scands_delete(argv[1]);
    if (scerr == SCANERR_NONE)
        return CMD_OK;
    if (scerr == SCANERR_NO_ENTRY)
        cmd_printf("%s delete failed; no scands var with that name\n", __func__);
    else
        cmd_printf("%s delete failed err=%d\n", __func__, scerr);
    return CMD_ERROR;
}

// "scan ds" has no callback and only groups the four commands below it. Get is the one row marked
// cmd_harmless.
constexpr cmd_definition commands[] = {
    {"scan ds", nullptr, nullptr, nullptr, nullptr},
    {"scan ds dump", "dump the scan data store", nullptr, nullptr, scan_cmd_ds_dump_cb},
    {"scan ds get", "get a scan data store variable using its name", "<name>",
     "<name> is a scan data store variable name, the value is appended as a result",
     scan_cmd_ds_get_cb, cmd_harmless},
    {"scan ds set", "set a scan data store variable using its name and new value", "<name> <value>",
     "<name> is a scan data store variable name, <value> is the new value it should take on",
     scan_cmd_ds_set_cb},
    {"scan ds delete", "delete a scan data store variable by name", "<name>",
     "<name> is a scan data store variable name", scan_cmd_ds_delete_cb},
};

}  // namespace

void scan_store_commands_init()
{
    // The table has static storage, so pointers into it stay valid after the call.
    cmd_register_all(commands);
}
