// stand_in_parser.h: the connection manager with one parser, which is the test's own thread. For
// tests of ports.
#pragma once

#include <string>

#include "common/base/startup/stages.h"
#include "common/system/pipes/connect_mgr.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/kernel/kernel.h"

class stand_in_parser {
public:
    // It is given the data that begins with `signature`.
    explicit stand_in_parser(std::string_view signature)
    {
        pwr_mgr_init_objects();
        sys_init_create_flags();
        router_init();
        connect_mgr_init();
        tx_queue_create(queue_, "test parser", message_words, storage_, sizeof storage_);
        router_register_queue(CMDPARSER, &queue_);
        connmgr_parser_reg_t parser{.ParserModuleID = CMDPARSER,
                                    .CompareString = signature.data(),
                                    .CmpStringSize = static_cast<std::uint32_t>(signature.size()),
                                    .ParseString = "TEST",
                                    .PipeType = e_Print};
        connmgr_register_parser(&parser);
        SysInitDone(0);
    }

    // The pipe that the parser is given within a second, or null.
    IOReg *wait_for_pipe()
    {
        MESSAGE message{};
        tx_queue_receive(queue_, &message, TX_TICKS_PER_SECOND);
        return static_cast<IOReg *>(message.param3);
    }

    // Reads the pipe to its end, and gives it back. Then waits a second, so that connection manager
    // and port finish with it.
    static std::string parse(IOReg *pipe)
    {
        std::string data;
        char piece[1000];
        int count;
        while ((count = pipe->read(pipe, piece, sizeof piece, pipe_read_briefly)) > 0)
            data.append(piece, count);
        connmgr_end_parse(pipe, 0);
        tx_thread_sleep(TX_TICKS_PER_SECOND);
        return data;
    }

private:
    tx_queue queue_;
    std::uint32_t storage_[4 * message_words];
};
