// runtime_fixture.h: the interpreter's modules, started for a test, with simulated time.
//
// Jobs come from memory. The printer's languages are installed, and tests add their own.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ranges>
#include <string>
#include <string_view>

#include "interpreter/host/host.h"
#include "interpreter/main/modules.h"
#include "interpreter/main/switches.h"
#include "interpreter/runtime/bios/bios.h"
#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/nodes/node_io.h"
#include "interpreter/runtime/nodes/pipeline.h"
#include "interpreter/runtime/nodes/state_manager.h"
#include "interpreter/runtime/options/option_manager.h"

class runtime_test : public testing::Test {
protected:
    runtime_test()
    {
        input.clear();
        console.clear();
        host_messages.clear();
        clock_ms = 0;
        piece_size = 4096;
        hostInstall(operations());
        BIOSPrologue();
        for (const mainModule &module : mainBase)
            EXPECT_EQ(module.start(), 0) << module.name;
        for (switchReader read : mainSwitchReaders)
            read(0, nullptr);
        EXPECT_EQ(startupMain2(0, nullptr), 0);
        for (const mainModule &module : mainServices)
            EXPECT_EQ(module.start(), 0) << module.name;
        OMDefaulttoCurrent(OMGROUP_ALL);
        // run() ends when no data has come for a second.
        OMSetCurrentBool(OMFOREVER, OMSYSTEM, 0);
        OMSetCurrentInt(OMINPUTTIMEOUT, OMSYSTEM, 1);
    }

    ~runtime_test() override
    {
        for (const mainModule &module : std::views::reverse(mainServices))
            if (module.end)
                module.end();
        for (const mainModule &module : std::views::reverse(mainBase))
            if (module.end)
                module.end();
    }

    // Runs jobs until no more data comes.
    void run(std::string_view data)
    {
        input += data;
        eventPostFrom(stGetNode(), STARTUP, nullptr, __FILE__, __LINE__);
    }

    static inline std::string input;  // that the interpreter hasn't fetched yet
    static inline std::string console;
    static inline std::string host_messages;
    static inline std::uint32_t clock_ms;
    static inline int piece_size;  // how much the host hands over at once

private:
    static HostOperations operations()
    {
        HostOperations operations = hostPlain();
        operations.INFread = [](void *buffer, std::int32_t maximum) {
            auto count = std::min<std::size_t>(
                {input.size(), std::size_t(maximum), std::size_t(piece_size)});
            std::memcpy(buffer, input.data(), count);
            input.erase(0, count);
            return std::int32_t(count);
        };
        operations.INFprint = [](const char *format, std::va_list arguments) {
            char text[2000];
            std::vsnprintf(text, sizeof text, format, arguments);
            console += text;
        };
        operations.JuxioWriteData = [](const char *text, std::int32_t length) {
            host_messages.append(text, length);
        };
        operations.JuxioMsecTime = [] { return clock_ms; };
        operations.JuxioSleep = [](std::uint32_t ticks) { clock_ms += 10 * ticks; };
        operations.stop = [](std::int32_t code) {
            std::fputs(console.c_str(), stderr);
            std::_Exit(code ? 1 : 0);
        };
        return operations;
    }
};

// The task of a language that does nothing but run its jobs. `runJob` returns the event that ends
// the job, such as NODE_EOJ_NORMAL.
template <int (*runJob)(STnode *node, STjob *job)>
int test_language(STnode *node)
{
    return nodeServe(node, [](STnode *node, int event, void *detail) {
        return event == NODE_START_JOB ? runJob(node, static_cast<STjob *>(detail))
                                       : nodeUsualAnswer(node, event);
    });
}
