// picture_files.cpp: reads PNG, JPEG and PNM files.
#include <algorithm>
#include <cctype>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <optional>
#include <png.h>
#include <string_view>
#include <turbojpeg.h>

#include "machine/scanner/picture.h"

namespace machine {
namespace {

using bytes = std::vector<std::uint8_t>;

constexpr unsigned most_dots_a_side = 20000;
constexpr std::size_t most_dots = 200'000'000;
constexpr std::size_t longest_file = 2'000'000'000;
constexpr double metres_in_an_inch = 0.0254;

bool has_fair_size(std::size_t width, std::size_t height)
{
    return width > 0 && height > 0 && width <= most_dots_a_side && height <= most_dots_a_side &&
           width * height <= most_dots;
}

// Empty when it can't be read, and when it is no ordinary file but a folder or a device.
bytes read_file(const std::string &name)
{
    std::error_code failure;
    std::uintmax_t size = std::filesystem::file_size(name, failure);
    if (failure || size > longest_file)
        return {};
    bytes content(size);
    std::ifstream file{name, std::ios::binary};
    file.read(reinterpret_cast<char *>(content.data()), static_cast<std::streamsize>(size));
    content.resize(static_cast<std::size_t>(file.gcount()));
    return content;
}

std::optional<picture> read_png(const bytes &file)
{
    png_image image{.version = PNG_IMAGE_VERSION};
    if (!png_image_begin_read_from_memory(&image, file.data(), file.size()))
        return {};
    bool has_colour = image.format & PNG_FORMAT_FLAG_COLOR;
    image.format = has_colour ? PNG_FORMAT_RGB : PNG_FORMAT_GRAY;
    bytes samples;
    png_color paper{255, 255, 255};
    if (has_fair_size(image.width, image.height)) {
        samples.resize(PNG_IMAGE_SIZE(image));
        if (!png_image_finish_read(&image, &paper, samples.data(), 0, nullptr))
            samples.clear();
    }
    png_image_free(&image);
    if (samples.empty())
        return {};
    return picture{image.width, image.height, has_colour ? 3u : 1u, std::move(samples)};
}

std::uint32_t be32(const std::uint8_t *at)
{
    return at[0] << 24 | at[1] << 16 | at[2] << 8 | at[3];
}

// The chunk pHYs comes before the first IDAT: dots a metre, twice, and the unit. 0 without it.
double resolution_of_png(const bytes &file)
{
    constexpr std::size_t signature = 8, frame = 12;  // a chunk's length, type and checksum
    constexpr std::size_t resolution_size = 9;
    constexpr std::uint8_t unit_metre = 1;
    for (std::size_t at = signature; at + frame <= file.size();) {
        std::uint32_t length = be32(&file[at]);
        std::string_view type{reinterpret_cast<const char *>(&file[at + 4]), 4};
        if (type == "IDAT" || length > file.size() - at - frame)
            return 0;
        const std::uint8_t *content = &file[at + 8];
        if (type == "pHYs" && length == resolution_size && content[8] == unit_metre)
            return be32(content) * metres_in_an_inch;
        at += frame + length;
    }
    return 0;
}

std::optional<picture> read_jpeg(const bytes &file)
{
    tjhandle decoder = tjInitDecompress();
    int width = 0, height = 0, subsampling, colours = 0;
    bytes samples;
    unsigned channels = 0;
    if (decoder &&
        tjDecompressHeader3(decoder, file.data(), file.size(), &width, &height, &subsampling,
                            &colours) == 0 &&
        colours != TJCS_CMYK && colours != TJCS_YCCK && has_fair_size(width, height)) {
        channels = colours == TJCS_GRAY ? 1 : 3;
        samples.resize(std::size_t{channels} * width * height);
        int format = channels == 1 ? TJPF_GRAY : TJPF_RGB;
        int result = tjDecompress2(decoder, file.data(), file.size(), samples.data(), width, 0,
                                   height, format, 0);
        if (result != 0 && tjGetErrorCode(decoder) == TJERR_FATAL)
            samples.clear();
    }
    tjDestroy(decoder);
    if (samples.empty())
        return {};
    return picture{static_cast<unsigned>(width), static_cast<unsigned>(height), channels,
                   std::move(samples)};
}

// The segment "JFIF" is the first: a unit, 1 for dots an inch and 2 for a centimetre, and the dots.
double resolution_of_jpeg(const bytes &file)
{
    constexpr std::size_t name = 6, unit = 13, dots = 14, segment_end = 20;
    if (file.size() < segment_end ||
        std::string_view{reinterpret_cast<const char *>(&file[name]), 4} != "JFIF")
        return 0;
    double count = file[dots] << 8 | file[dots + 1];
    return file[unit] == 1 ? count : file[unit] == 2 ? count * 2.54 : 0;
}

// The numbers in a PNM header, between which blanks and comments may stand.
class pnm_header {
public:
    explicit pnm_header(const bytes &file) : file_{file} {}

    std::size_t take_number()
    {
        while (at_ < file_.size() && (std::isspace(file_[at_]) || file_[at_] == '#')) {
            if (file_[at_] == '#')
                while (at_ < file_.size() && file_[at_] != '\n')
                    ++at_;
            else
                ++at_;
        }
        std::size_t value = 0;
        for (; at_ < file_.size() && std::isdigit(file_[at_]) && value < 1'000'000; ++at_)
            value = value * 10 + file_[at_] - '0';
        return value;
    }
    // Where the samples begin: one blank ends the header.
    std::size_t end() const { return at_ + 1; }

private:
    const bytes &file_;
    std::size_t at_ = 2;  // behind "P" and the kind
};

// P4: bits, 1 is black. P5 and P6: samples of 8 or 16 bits.
std::optional<picture> read_pnm(const bytes &file)
{
    char kind = static_cast<char>(file[1]);
    pnm_header header{file};
    std::size_t width = header.take_number(), height = header.take_number();
    std::size_t white = kind == '4' ? 1 : header.take_number();
    if (kind < '4' || kind > '6' || !has_fair_size(width, height) || white == 0 || white > 65535)
        return {};
    unsigned channels = kind == '6' ? 3 : 1;
    unsigned sample_size = white > 255 ? 2 : 1;
    std::size_t row_bytes = kind == '4' ? (width + 7) / 8 : width * channels * sample_size;
    if (file.size() < header.end() || (file.size() - header.end()) / row_bytes < height)
        return {};

    auto sample = [=](const std::uint8_t *row, std::size_t i) -> std::size_t {
        if (kind == '4')
            return row[i / 8] >> (7 - i % 8) & 1 ? 0 : 255;
        std::size_t value = sample_size == 2 ? row[2 * i] << 8 | row[2 * i + 1] : row[i];
        return std::min(value, white) * 255 / white;
    };
    bytes samples;
    samples.reserve(width * height * channels);
    for (std::size_t y = 0; y < height; ++y) {
        for (std::size_t i = 0; i < width * channels; ++i)
            samples.push_back(
                static_cast<std::uint8_t>(sample(&file[header.end() + y * row_bytes], i)));
    }
    return picture{static_cast<unsigned>(width), static_cast<unsigned>(height), channels,
                   std::move(samples)};
}

double no_resolution(const bytes &)
{
    return 0;
}

constexpr struct {
    std::string_view start;
    std::optional<picture> (*read)(const bytes &file);
    double (*resolution)(const bytes &file);
} formats[] = {
    {"\x89PNG", read_png, resolution_of_png},
    {"\xFF\xD8\xFF", read_jpeg, resolution_of_jpeg},
    {"P", read_pnm, no_resolution},
};

}  // namespace

std::shared_ptr<const picture> read_picture(const std::string &file, std::string &complaint)
{
    bytes content = read_file(file);
    if (content.size() < 8) {
        complaint = "\"" + file + "\" can't be read.\n";
        return nullptr;
    }
    std::string_view text{reinterpret_cast<const char *>(content.data()), content.size()};
    for (const auto &format : formats) {
        if (!text.starts_with(format.start))
            continue;
        if (std::optional<picture> found = format.read(content)) {
            found->set_resolution(format.resolution(content));
            return std::make_shared<const picture>(std::move(*found));
        }
        break;
    }
    complaint = "\"" + file +
                "\" must be a whole PNG, JPEG (not CMYK) or binary PNM picture, with up to " +
                std::to_string(most_dots_a_side) + " dots a side and " +
                std::to_string(most_dots / 1'000'000) + " million in all.\n";
    return nullptr;
}

}  // namespace machine
