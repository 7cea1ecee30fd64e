/*
 * Shows and changes contacts of the address book from the debug shell. After
 * addrbook_cmd_register() has run, the shell calls a handler from the table, with the first
 * argument at argv[1]. Both handlers pass the index text through the same check before they touch
 * a contact. Contacts are printed to the console, while wrong input for a change is answered
 * through the return code.
 */
#include "common/settings/addresses/addresses_cmd.h"

#include <algorithm>
#include <optional>

#include "common/base/debug/dbg.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/settings/addresses/addresses.h"

namespace {

constexpr struct {
    std::string_view word;
    addrbook_contact_field_t field;
} fields[] = {{"name", addrbook_name}, {"email", addrbook_email}, {"phone", addrbook_phone}};

// Nothing for what is no contact.
std::optional<std::uint8_t> index_of(const char *text)
{
    std::uint32_t index = 0;
    // The range is tested on all 32 bits, before the cast cuts the number to 8: 315 would
    // otherwise become 315 - 256 = 59, a valid contact.
    if (str_to_u32(text, &index) != 0 || index >= FLASHSRV_PHONETBL_TOTAL_RECORDS)
        return std::nullopt;
    return static_cast<std::uint8_t>(index);
}

void print_contact(std::uint8_t index)
{
    dbg_printf("  Index : %d\n", index);
    dbg_printf("  Name  : %s\n", addrbook_contact_get_field(index, addrbook_name).c_str());
    dbg_printf("  Email : %s\n", addrbook_contact_get_field(index, addrbook_email).c_str());
    dbg_printf("  Phone : %s\n\n", addrbook_contact_get_field(index, addrbook_phone).c_str());
}

// Prints to the console, whoever gave the command.
int addrbook_cmd_get(int argc, char **argv)
{
    if (argc == 1) {
        dbg_printf("---- Address book Content List ----\n");
        for (std::uint8_t index = 0; index < FLASHSRV_PHONETBL_TOTAL_RECORDS; ++index)
            print_contact(index);
    } else if (argc == 2) {
        if (auto index = index_of(argv[1]))
            print_contact(*index);
        else
            dbg_printf("  Out of index : %s\n", argv[1]);
    }
    return CMD_OK;
}

int addrbook_cmd_set(int argc, char **argv)
{
    if (argc != 4)
        return CMD_USAGE_ERROR;
    auto index = index_of(argv[1]);
    // A string_view compares by text, and the whole word has to match: "mail" finds nothing, so
    // the search ends at the end of fields and the command is refused before anything is changed.
    auto chosen = std::ranges::find(fields, argv[2], [](const auto &each) { return each.word; });
    if (!index || chosen == std::end(fields))
        return CMD_USAGE_ERROR;
    addrbook_contact_set_field(*index, chosen->field, argv[3]);
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"addrbook", nullptr, nullptr, nullptr, nullptr},
    {"addrbook get", "Print current address book list", nullptr, nullptr, addrbook_cmd_get},
    {"addrbook set", "Set current address book values",
     " addrbook set <index> <name|email|phone> <value>", nullptr, addrbook_cmd_set},
};

}  // namespace

void addrbook_cmd_register()
{
    cmd_register_all(commands);
}
