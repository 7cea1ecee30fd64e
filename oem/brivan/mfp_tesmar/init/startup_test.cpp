#include "oem/brivan/mfp_tesmar/init/startup.h"

#include <cstdio>
#include <unistd.h>

#include "common/base/debug/console.h"
#include "common/base/shell/tree.h"
#include "common/settings/oid/oid_names.h"
#include "testing/board_fixture.h"
#include "testing/test_ram.h"

namespace {

const test_with_product_ram ram;

test_board *board;

// Tells on standard error what the printer has said, and whether the later services are there.
[[noreturn]] void tell_and_leave()
{
    board->run_for(1s);
    std::uint32_t megabytes;
    bool has_oids = oid_get_uint32(OID_MEMORY_TOTAL_SIZE_IN_MBYTES, 0, &megabytes) == 0;
    std::fprintf(stderr, "%s\nOIDs: %s\n", board->take_console().c_str(), has_oids ? "yes" : "no");
    // Some commands of the services that start late.
    for (const char *command :
         {"map list", "base64 cat", "os threads", "file_to_pipe", "zarch list"})
        if (!cmd_find(command))
            std::fprintf(stderr, "no command: %s\n", command);
    _exit(0);
}

void start_with_chip(std::vector<std::uint8_t> identification)
{
    static test_board printer;
    board = &printer;
    printer.flash().set_identification(std::move(identification));
    dbg_uart_output_enable();
    firmware_start([] { tell_and_leave(); });
}

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

constexpr char complaint[] = "!!!!!!!!!!!ERROR!!!!!!!!!!  nvram is not initialized";

}  // namespace

TEST(Startup, leaves_most_services_off_when_settings_cannot_be_kept)
{
    EXPECT_EXIT(start_with_chip(machine::flash_of_1_mib), testing::ExitedWithCode(0),
                AllOf(HasSubstr(complaint), HasSubstr("OIDs: no")));
}

TEST(Startup, starts_all_services_when_settings_can_be_kept)
{
    EXPECT_EXIT(
        start_with_chip(machine::flash_of_8_mib), testing::ExitedWithCode(0),
        AllOf(Not(HasSubstr(complaint)), HasSubstr("OIDs: yes"), Not(HasSubstr("no command"))));
}
