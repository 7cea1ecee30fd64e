// testing.h: a host for tests of single modules, with fresh memory for each test.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>

#include "interpreter/host/host.h"
#include "interpreter/runtime/memory/block_allocator.h"

// Thrown where the interpreter would end: EXPECT_THROW(BIOSFatal(), interpreter_stopped).
struct interpreter_stopped {
    int code;
};

class hosted_test : public testing::Test {
protected:
    hosted_test()
    {
        // The operations are plain functions without a pointer to the test, so what they record is
        // static. It outlives a test and must be emptied here.
        console.clear();
        host_data.clear();
        answers.clear();
        HostOperations operations = hostPlain();
        operations.INFprint = print;
        operations.INFread = read;
        operations.answer = [](const void *data, std::int32_t count) {
            answers.append(static_cast<const char *>(data), count);
        };
        // Throwing keeps the promise that `stop` doesn't return, and leaves the test process
        // running.
        operations.stop = [](std::int32_t code) { throw interpreter_stopped{code}; };
        hostInstall(operations);
        bitfieldProlog(pool, sizeof pool);
    }

    ~hosted_test() override
    {
        // A test must free all that it allocated from the pool, also after a stop that it
        // expected.
        EXPECT_EQ(bitfieldBytesInUse(), 0u) << "memory is left allocated";
        hostInstall(hostPlain());
    }

    static inline std::string console;
    static inline std::string host_data;  // what the host has for the interpreter to read
    static inline std::string answers;

private:
    static void print(const char *format, std::va_list arguments)
    {
        char text[1024];
        // Cuts a message after 1023 characters.
        std::vsnprintf(text, sizeof text, format, arguments);
        console += text;
    }

    // Hands out `host_data` piece by piece: of "abcde", a `maximum` of 3 takes "abc" and leaves
    // "de". Once it is empty the answer is 0, without the default host's pause.
    static std::int32_t read(void *buffer, std::int32_t maximum)
    {
        std::size_t count = std::min<std::size_t>(maximum, host_data.size());
        std::memcpy(buffer, host_data.data(), count);
        host_data.erase(0, count);
        return static_cast<std::int32_t>(count);
    }

    alignas(BLOCKSIZE) static inline std::uint8_t pool[256 << 10];
};
