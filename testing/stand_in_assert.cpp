// Until common/debug exists.
#include <string>

#include "common/debug/assert.h"
#include "common/debug/logger.h"
#include "kits/board/bus.h"
#include "kits/board/cpu.h"

std::uint32_t logger_levels[LOG_MODULES][LOG_LEVELS];

int dbg_printf(const char *, ...)
{
    return 0;
}

// Sends only the quoted expression, polling before each character until bit 0x20 is set, then
// stops the CPU. The unsigned cast keeps characters above 0x7F from being sign-extended.
void dbg_assert_value(const char *expression, const char *, int, std::uint32_t)
{
    for (char ch : '"' + std::string{expression} + '"') {
        while (!(bus_read32(0xFD060014) & 0x20))
            ;
        bus_write32(0xFD060000, static_cast<unsigned char>(ch));
    }
    cpu_stop();
}
