/*
 * Tests read_picture() with small pictures made in memory. PNG, JPEG and PPM versions of the same
 * pixels have to give the same samples and their own resolutions. The fixture writes each content
 * to a temporary file, reads it back and keeps the complaint for the test. Further cases cover
 * bitmaps, 16-bit samples, files cut short and paths that aren't ordinary files.
 */
#include "machine/scanner/picture.h"

#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>
#include <png.h>
#include <turbojpeg.h>
#include <unistd.h>

using machine::lamp;

namespace {

constexpr unsigned width = 48, height = 32;

// Black on the left, and a colour on the right.
std::string samples()
{
    std::string all;
    // The black needs a counted string, because a literal of zeros would end at its first one.
    for (unsigned i = 0; i < width * height; ++i)
        all += i % width < width / 2 ? std::string(3, '\0') : "\xFF\x80\x20";
    return all;
}

std::string make_png()
{
    png_image image{
        .version = PNG_IMAGE_VERSION, .width = width, .height = height, .format = PNG_FORMAT_RGB};
    std::string file(100'000, '\0');
    // Goes in as the buffer's capacity and comes back as the file's length.
    png_alloc_size_t size = file.size();
    png_image_write_to_memory(&image, file.data(), &size, 0, samples().data(), 0, nullptr);
    file.resize(size);
    // 11811 dots a metre. Nobody looks at the checksum.
    const char resolution[] = "\0\0\0\x09pHYs\0\0\x2E\x23\0\0\x2E\x23\x01\xDD\xA7\x04\xE1";
    // The signature takes 8 bytes and the IHDR chunk 25.
    constexpr std::size_t after_header = 33;
    return file.insert(after_header, resolution, sizeof resolution - 1);
}

std::string make_jpeg()
{
    tjhandle coder = tjInitCompress();
    unsigned char *bytes = nullptr;
    unsigned long size = 0;
    std::string all = samples();
    // Without chroma subsampling a block is 8 dots wide, so the edge at column 24 falls between
    // two blocks and doesn't blur.
    tjCompress2(coder, reinterpret_cast<const unsigned char *>(all.data()), width, 0, height,
                TJPF_RGB, &bytes, &size, TJSAMP_444, 95, 0);
    std::string file{reinterpret_cast<char *>(bytes), size};
    tjFree(bytes);
    tjDestroy(coder);
    // In the JFIF header the unit is followed by the horizontal density, high byte first: 300
    // becomes 1 and 44.
    file[13] = 1;  // dots an inch
    file[14] = 300 >> 8;
    file[15] = 300 & 0xFF;
    return file;
}

class Pictures : public testing::Test {
protected:
    ~Pictures() override { std::filesystem::remove(path); }

    std::shared_ptr<const machine::picture> read(const std::string &content)
    {
        // The temporary stream closes at the end of this statement, so the file is complete before
        // it is read.
        std::ofstream{path, std::ios::binary} << content;
        complaint.clear();
        return machine::read_picture(path, complaint);
    }

    std::string path =
        std::filesystem::temp_directory_path() / ("picture-test-" + std::to_string(getpid()));
    std::string complaint;
};

}  // namespace

TEST_F(Pictures, have_the_same_pixels_in_every_format)
{
    std::string size = std::to_string(width) + " " + std::to_string(height);
    struct {
        const char *name;
        std::string file;
        double dots_per_inch;
    } cases[] = {
        {"png", make_png(), 300},
        {"jpeg", make_jpeg(), 300},
        // Without a resolution it fills an A4 page.
        {"ppm", "P6\n# a comment\n" + size + "\n255\n" + samples(), width / (210 / 25.4)},
    };
    for (const auto &each : cases) {
        auto found = read(each.file);
        ASSERT_TRUE(found) << each.name << ": " << complaint;
        EXPECT_NEAR(found->dots_per_inch(), each.dots_per_inch, 0.01) << each.name;
        ASSERT_EQ(found->stride(), 3);
        EXPECT_NEAR(found->row(20, lamp::red)[0], 0, 3) << each.name;
        // The red sample of column 46. row() already starts at the colour asked for, so one index
        // serves all three.
        const unsigned right = 3 * (width - 2);
        EXPECT_NEAR(found->row(20, lamp::red)[right], 0xFF, 3) << each.name;
        EXPECT_NEAR(found->row(20, lamp::green)[right], 0x80, 3) << each.name;
        EXPECT_NEAR(found->row(20, lamp::blue)[right], 0x20, 3) << each.name;
    }
}

TEST_F(Pictures, may_be_bits_and_samples_of_16_bits)
{
    // Rows are padded to whole bytes, so 9 dots take two. A set bit is black.
    auto bits = read("P4 9 2\n" + std::string{"\x80\x00\x00\x80", 4});
    ASSERT_TRUE(bits);
    EXPECT_EQ(bits->row(0, lamp::blue)[0], 0);
    EXPECT_EQ(bits->row(0, lamp::blue)[8], 255);
    EXPECT_EQ(bits->row(1, lamp::blue)[8], 0);
    auto deep = read("P5 2 1 65535\n" + std::string{"\x80\x80\xFF\xFF", 4});
    ASSERT_TRUE(deep);
    EXPECT_EQ(deep->row(0, lamp::red)[0], 0x80);
    EXPECT_EQ(deep->row(0, lamp::red)[1], 0xFF);
}

TEST_F(Pictures, are_refused_when_a_part_is_missing)
{
    for (const std::string &whole : {make_png(), "P6 48 32 255\n" + samples()}) {
        // A PNG has all its pixels without its last chunk.
        for (std::size_t size = 0; size < whole.size() - 20; size += whole.size() / 20 + 1)
            EXPECT_FALSE(read(whole.substr(0, size))) << size;
    }
    // The header promises 99,980,001 samples, and ten bytes follow.
    EXPECT_FALSE(read("P5 9999 9999 255\nonly these"));
    EXPECT_FALSE(read("GIF89a and so on"));
    EXPECT_NE(complaint, "");
}

TEST_F(Pictures, are_ordinary_files)
{
    for (const char *other : {"", "/", "/dev/zero"}) {
        complaint.clear();
        EXPECT_FALSE(machine::read_picture(other, complaint));
        EXPECT_EQ(complaint, "\"" + std::string{other} + "\" can't be read.\n");
    }
}
