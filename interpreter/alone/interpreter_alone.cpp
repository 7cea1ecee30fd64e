// interpreter_alone: runs print jobs through the interpreter, without a printer around it.
//
//     interpreter_alone [--pages FOLDER] [--console] [FILE...] [-- SWITCH...]
//
// Each file (or the standard input) is a job. Replies go to the standard output, pages to FOLDER as
// page-0001.pgm and so on, the interpreter's own messages to the standard error. What follows "--"
// are switches of the interpreter. The exit status is 0 when every job came to its end.
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <optional>

#include "interpreter/alone/fixture.h"

namespace {

struct command_line {
    std::filesystem::path pages;
    std::vector<std::string> files;
    interpreter_settings settings;
};

std::optional<command_line> parse(const std::vector<std::string> &arguments)
{
    command_line result;
    for (auto argument = arguments.begin(); argument != arguments.end(); ++argument) {
        if (*argument == "--") {
            result.settings.switches.assign(argument + 1, arguments.end());
            break;
        }
        if (*argument == "--pages" && argument + 1 != arguments.end())
            result.pages = *++argument;
        else if (*argument == "--console")
            result.settings.show_console = true;
        else if (argument->starts_with("--"))
            return std::nullopt;
        else
            result.files.push_back(*argument);
    }
    return result;
}

std::string read_all(std::istream &input)
{
    return {std::istreambuf_iterator<char>(input), {}};
}

// The job files, or nothing when one can't be read.
std::optional<std::vector<std::string>> read_jobs(const std::vector<std::string> &files)
{
    if (files.empty())
        return std::vector{read_all(std::cin)};
    std::vector<std::string> jobs;
    for (const std::string &name : files) {
        std::ifstream file(name, std::ios::binary);
        jobs.push_back(read_all(file));
        if (!file) {
            std::cerr << "Can't read " << name << "\n";
            return std::nullopt;
        }
    }
    return jobs;
}

// One byte a pixel, whatever the page has.
bool write_page(const std::filesystem::path &path, const interpreter_page &page)
{
    const PageOutputDescription &description = page.description;
    int bits = description.bitsPerPixel;
    int darkest = (1 << bits) - 1;
    std::ofstream file(path, std::ios::binary);
    file << "P5\n" << description.pixelsPerLine << " " << description.lines << "\n255\n";
    std::string grays;
    grays.reserve(page.pixels.size() * 8 / bits);
    for (std::uint8_t byte : page.pixels)
        for (int shift = 8 - bits; shift >= 0; shift -= bits)
            grays.push_back(static_cast<char>(255 - (byte >> shift & darkest) * 255 / darkest));
    file << grays;
    return file.good();
}

}  // namespace

int main(int argc, char *argv[])
{
    std::optional<command_line> command = parse({argv + 1, argv + argc});
    if (!command) {
        std::cerr << "Usage: interpreter_alone [--pages FOLDER] [--console] [FILE...]"
                     " [-- SWITCH...]\n";
        return 2;
    }
    std::optional<std::vector<std::string>> jobs = read_jobs(command->files);
    if (!jobs)
        return 2;

    int page_number = 0;
    bool is_written = true;
    command->settings.on_page = [&](const interpreter_page &page) {
        ++page_number;
        if (command->pages.empty())
            return;
        char name[32];
        std::snprintf(name, sizeof name, "page-%04d.pgm", page_number);
        is_written = write_page(command->pages / name, page) && is_written;
    };
    interpreter_run run = interpreter_run_jobs({jobs->begin(), jobs->end()}, command->settings);
    std::cout << run.replies << std::flush;
    if (!is_written)
        std::cerr << "Can't write to " << command->pages << "\n";
    return run.exit_code == 0 && is_written && std::cout ? 0 : 1;
}
