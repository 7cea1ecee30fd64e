// interpreter_alone: runs print jobs through the interpreter, without a printer around it.
//
//     interpreter_alone [--pages FOLDER] [--pool KIB] [--console] [FILE...] [-- SWITCH...]
//
// Each file (or the standard input) is a job. Replies go to the standard output, and pages to
// FOLDER as sheet-000001.png and so on. --pool gives the interpreter that much memory, and
// --console shows its console on the standard error. What follows "--" are switches of the
// interpreter.
//
// The exit status is 0 when every job came to its end and no page was lost, and 2 when the command
// line is wrong or a job can't be read. Otherwise it is 1, and the standard error says why.
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <cstdio>
#include <filesystem>
#include <iostream>
#include <list>
#include <optional>

#include "interpreter/alone/fixture.h"
#include "interpreter/alone/sheet.h"

namespace {

constexpr std::string_view standard_input = "-";

struct command_line {
    std::filesystem::path pages;
    std::vector<std::string> files;
    interpreter_settings settings;
};

// 0 when the text is no size, or one of more than 512 MiB.
std::size_t bytes_of_kib(const std::string &text)
{
    constexpr std::size_t largest = 512 * 1024;  // KiB
    std::size_t kib = 0;
    const char *end = text.data() + text.size();
    return std::from_chars(text.data(), end, kib).ptr == end && kib <= largest ? kib * 1024 : 0;
}

std::optional<command_line> parse(const std::vector<std::string> &arguments)
{
    command_line result;
    for (auto argument = arguments.begin(); argument != arguments.end(); ++argument) {
        if (*argument == "--") {
            result.settings.switches.assign(argument + 1, arguments.end());
            break;
        }
        bool has_value = argument + 1 != arguments.end();
        if (*argument == "--pages" && has_value)
            result.pages = *++argument;
        else if (*argument == "--pool" && has_value) {
            result.settings.pool_size = bytes_of_kib(*++argument);
            if (result.settings.pool_size == 0)
                return std::nullopt;
        } else if (*argument == "--console")
            result.settings.show_console = true;
        else if (argument->starts_with("--"))
            return std::nullopt;
        else
            result.files.push_back(*argument);
    }
    if (result.files.empty())
        result.files.emplace_back(standard_input);
    return result;
}

// What this and map_file() return stays in memory until the program ends.
std::optional<std::string_view> read_file(int file)
{
    static std::list<std::string> contents;
    std::string &all = contents.emplace_back();
    char block[1 << 16];
    while (ssize_t count = read(file, block, sizeof block)) {
        if (count < 0)
            return std::nullopt;
        all.append(block, count);
    }
    return all;
}

// Copying a large job into fresh memory would take as long as printing it.
std::optional<std::string_view> map_file(int file)
{
    struct stat status;
    if (fstat(file, &status) != 0)
        return std::nullopt;
    void *bytes = mmap(nullptr, status.st_size, PROT_READ, MAP_PRIVATE, file, 0);
    if (bytes == MAP_FAILED)  // a pipe, or an empty file
        return read_file(file);
    return std::string_view(static_cast<const char *>(bytes), status.st_size);
}

std::optional<std::string_view> load_job(const std::string &name)
{
    if (name == standard_input)
        return read_file(STDIN_FILENO);
    int file = open(name.c_str(), O_RDONLY);
    if (file < 0)
        return std::nullopt;
    std::optional<std::string_view> job = map_file(file);
    close(file);
    return job;
}

// An interpreter that has stopped says why in the last lines of its console.
std::string_view last_lines(std::string_view text, int count)
{
    std::size_t start = text.size();
    // The first newline that is found ends the last line.
    for (int i = 0; i <= count && start != 0 && start != text.npos; ++i)
        start = text.rfind('\n', start - 1);
    return start < text.size() ? text.substr(start + 1) : text;
}

}  // namespace

int main(int argc, char *argv[])
{
    std::optional<command_line> command = parse({argv + 1, argv + argc});
    if (!command) {
        std::cerr << "Usage: interpreter_alone [--pages FOLDER] [--pool KIB] [--console]"
                     " [FILE...] [-- SWITCH...]\n";
        return 2;
    }
    std::vector<std::string_view> jobs;
    for (const std::string &name : command->files) {
        std::optional<std::string_view> job = load_job(name);
        if (!job) {
            std::cerr << "Can't read " << name << "\n";
            return 2;
        }
        jobs.push_back(*job);
    }

    int sheets = 0;
    bool is_written = true;
    command->settings.keep_pixels = !command->pages.empty();
    command->settings.on_page = [&](const interpreter_page &page) {
        if (command->pages.empty())
            return;
        for (int copy = 0; copy < std::max(page.description.copies, 1); ++copy) {
            char name[32];
            std::snprintf(name, sizeof name, "sheet-%06d.png", ++sheets);
            is_written = is_written && write_sheet(command->pages / name, page);
        }
    };
    interpreter_run run = interpreter_run_jobs(jobs, command->settings);
    std::cout << run.replies << std::flush;
    std::cerr << run.messages;
    if (run.exit_code != 0)
        std::cerr << last_lines(run.console, 3);
    if (!is_written)
        std::cerr << "Can't write to " << command->pages << "\n";
    return run.exit_code == 0 && run.messages.empty() && is_written && std::cout ? 0 : 1;
}
