#include "machine/engine/sheet_files.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <filesystem>
#include <png.h>
#include <random>
#include <unistd.h>

#include "machine/core/core.h"

namespace machine {
namespace {

constexpr png_uint_32 dots_per_metre = (dots_per_inch * 10000 + 127) / 254;
constexpr char unfinished_start[] = ".unfinished-";

// Returns false when libpng gives up. No object with a destructor may live here: it jumps.
bool encode(png_structp png, png_infop info, const sheet &printed, std::FILE *file)
{
    if (setjmp(png_jmpbuf(png)))
        return false;
    png_init_io(png, file);
    png_set_compression_level(png, 1);
    png_set_filter(png, PNG_FILTER_TYPE_BASE, PNG_FILTER_NONE);
    png_set_IHDR(png, info, printed.size().width, printed.size().length,
                 static_cast<int>(printed.bits_per_dot()), PNG_COLOR_TYPE_GRAY, PNG_INTERLACE_NONE,
                 PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
    png_set_pHYs(png, info, dots_per_metre, dots_per_metre, PNG_RESOLUTION_METER);
    png_write_info(png, info);
    png_set_invert_mono(png);  // in a PNG, 0 is black
    for (unsigned y = 0; y < printed.size().length; ++y)
        png_write_row(png, printed.row(y).data());
    png_write_end(png, info);
    return true;
}

unsigned long highest_number_in(const std::string &folder)
{
    unsigned long highest = 0;
    std::error_code ignored;
    for (const auto &entry : std::filesystem::directory_iterator{folder, ignored}) {
        unsigned long number;
        if (std::sscanf(entry.path().filename().c_str(), "sheet-%9lu.png", &number) == 1)
            highest = std::max(highest, number);
    }
    return highest;
}

// A printer that is killed leaves the file behind that it was writing. Others may still write
// theirs, in containers and on computers whose processes can't be seen from here.
void remove_abandoned_files(const std::string &folder)
{
    constexpr std::chrono::minutes longest_pause{10};
    const auto oldest = std::filesystem::file_time_type::clock::now() - longest_pause;
    std::error_code ignored;
    for (const auto &entry : std::filesystem::directory_iterator{folder, ignored}) {
        if (entry.path().filename().string().starts_with(unfinished_start) &&
            entry.last_write_time(ignored) < oldest)
            std::filesystem::remove(entry, ignored);
    }
}

std::string file_name(unsigned long number)
{
    char name[sizeof "sheet-18446744073709551615.png"];
    std::snprintf(name, sizeof name, "sheet-%06lu.png", number);
    return name;
}

// Returns 0 or an errno. Some network file systems can't test and rename in one step.
int rename_unless_taken(const char *from, const char *to)
{
    if (renameat2(AT_FDCWD, from, AT_FDCWD, to, RENAME_NOREPLACE) == 0)
        return 0;
    if (errno != EINVAL)
        return errno;
    if (access(to, F_OK) == 0)
        return EEXIST;
    return std::rename(from, to) == 0 ? 0 : errno;
}

}  // namespace

int write_png(const sheet &printed, const std::string &file)
{
    return write_png(printed, std::fopen(file.c_str(), "wbe"));
}

int write_png(const sheet &printed, std::FILE *output)
{
    if (!output)
        return errno;
    auto give_up = [](png_structp png, const char *) { png_longjmp(png, 1); };
    png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, give_up, nullptr);
    png_infop info = png_create_info_struct(png);
    errno = EIO;  // unless the failure sets a better one
    int error = info && encode(png, info, printed, output) ? 0 : errno;
    png_destroy_write_struct(&png, &info);
    if (std::fclose(output) != 0 && error == 0)
        error = errno;
    return error;
}

sheet_files::sheet_files(std::string folder, std::function<void(const std::string &)> announce)
    : folder_{std::move(folder)},
      unfinished_{folder_ + "/" + unfinished_start + std::to_string(std::random_device{}())},
      announce_{std::move(announce)}, last_number_{highest_number_in(folder_)}
{
    remove_abandoned_files(folder_);
}

void sheet_files::prepare(std::shared_ptr<const sheet> next, std::function<void()> when_ready)
{
    auto at_work = std::make_shared<outside_work>();
    // The encoder of a sheet that jammed may still be writing the same file.
    encoder_ = std::jthread{[=, this, earlier = std::move(encoder_)]() mutable {
        if (earlier.joinable())
            earlier.join();
        std::error_code ignored;  // opening the file fails too
        std::filesystem::create_directories(folder_, ignored);
        // Others who may write there could have made it a link to a file elsewhere.
        std::remove(unfinished_.c_str());
        error_ = write_png(*next, std::fopen(unfinished_.c_str(), "wbxe"));
        post([when_ready, at_work = std::move(at_work)] { when_ready(); });
    }};
}

// Takes the next free number: several printers may share the folder.
int sheet_files::publish(std::string &path)
{
    int error;
    do {
        path = folder_ + "/" + file_name(++last_number_);
        error = rename_unless_taken(unfinished_.c_str(), path.c_str());
    } while (error == EEXIST);
    if (error != 0)
        --last_number_;
    return error;
}

bool sheet_files::take()
{
    encoder_.join();
    std::string path;
    int error = error_ != 0 ? error_ : publish(path);
    if (error != 0) {
        std::remove(unfinished_.c_str());
        std::fprintf(stderr, "printer: can't write a sheet to \"%s\": %s\n", folder_.c_str(),
                     std::strerror(error));
        return false;
    }
    announce_(path);
    return true;
}

}  // namespace machine
