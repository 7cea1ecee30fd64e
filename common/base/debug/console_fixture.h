// console_fixture.h: a board whose debug console is running, with output switched on.
#pragma once

#include <string>

#include "common/base/debug/console.h"
#include "common/base/shell/cmd.h"
#include "common/base/shell/context.h"
#include "common/devices/timer/timer.h"
#include "common/devices/uart/uart.h"
#include "testing/board_fixture.h"

class console_test : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        timer_init();
        uart_init();
        cmd_init();
        dbg_uart_output_enable();
        dbg_init();
    }

    // What the console showed since the last call, as on a terminal's screen: no carriage returns.
    std::string shown()
    {
        while (board.serial(0).unread() > 0 || !dbg_console_is_idle())
            board.run_for(1ms);
        board.serial(0).finish_sending();
        std::string text = board.take_console();
        std::erase(text, '\r');
        return text;
    }

    // Runs a command. Returns its output and result, without the empty line that ends them.
    std::string run(const char *line)
    {
        std::string output;
        cmd_context_t *context = cmd_context_create("test", cmd_serial_user);
        cmd_context_exec(
            context, line,
            [](void *text, const char *data, std::uint32_t length) {
                static_cast<std::string *>(text)->append(data, length);
            },
            &output);
        cmd_context_destroy(context);
        return output.substr(0, output.find("\r\n\r\n"));
    }
};
