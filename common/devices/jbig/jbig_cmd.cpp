// jbig_cmd.cpp: the debug commands "jbig" and "jbigapi". They only answer: neither touches the
// blocks.
#include <cstring>
#include <strings.h>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/devices/jbig/jbig_driver.h"

namespace {

int run_jbig(int argc, char **argv)
{
    // argc is tested first, so argv[1] is read only when it exists. The word "reset" gets no reply
    // at all.
    if (argc < 2 || std::strcmp(argv[1], "reset") != 0)
        LOG_LINE(jbig_log_id, LOG_DEBUG, "Supported cmds,\n\treset\n");
    return CMD_OK;
}

int run_jbigapi(int argc, char **argv)
{
    // The comparison covers these five letters and ignores case: "CHAIN" and "chained" match,
    // "cha" doesn't.
    static constexpr char chain[] = "chain";
    // argc counts the command's own name, so 1 means a bare call, and "chain" with a further word
    // is unsupported.
    if (argc == 1) {
        cmd_printf("Supported commands:\n");
        cmd_printf("'jbigapi chain' - runs jbig chain tests\n");
    } else if (argc == 2 && strncasecmp(argv[1], chain, std::strlen(chain)) == 0) {
        LOG_LINE(jbig_log_id, LOG_DEBUG, "DNAND: jbig chain test NOT implemented yet\n");
    } else {
        cmd_printf("Unsupported command\n");
    }
    return CMD_OK;
}

}  // namespace

void jbig_cmd_init()
{
    int result = cmd_register("jbig", "JBIG blocks", "reset", nullptr, run_jbig);
    DBG_ASSERT_TEXT("CMD_OK == i_res", CMD_OK == result);
    result =
        cmd_register("jbigapi", "JBIG driver tests", "[chain]", nullptr, run_jbigapi, cmd_harmless);
    DBG_ASSERT(CMD_OK == result);
}
