// host_tool.h: runs a program of the host, so that a test can compare with what it gives.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

#include <gtest/gtest.h>

// Runs a shell command with `input` on its standard input, and returns its standard output. The
// test fails if the command does.
inline std::string run_host_tool(const std::string &command, std::string_view input = {})
{
    std::FILE *file = std::tmpfile();
    if (!input.empty())
        std::fwrite(input.data(), 1, input.size(), file);
    std::fflush(file);
    // Opened by its name, the file is read from its start.
    std::string line = "(" + command + ") </dev/fd/" + std::to_string(fileno(file));

    std::string output;
    std::FILE *pipe = popen(line.c_str(), "r");
    char piece[4096];
    while (std::size_t count = std::fread(piece, 1, sizeof piece, pipe))
        output.append(piece, count);
    EXPECT_EQ(pclose(pipe), 0) << command;
    std::fclose(file);
    return output;
}
