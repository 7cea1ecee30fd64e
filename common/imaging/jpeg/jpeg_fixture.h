// jpeg_fixture.h: pictures for tests of the JPEG code, and the host's tools as references.
#pragma once

#include <cmath>
#include <cstring>
#include <string>

#include "common/base/memory/mlimiter.h"
#include "common/devices/jpeg/session/jpeg_session.h"
#include "machine/core/bus.h"
#include "testing/board_fixture.h"
#include "testing/host_tool.h"

// How the files of the strip compressor begin at 300 dpi: SOI, and JFIF's segment.
inline const std::string jfif_header_of_300_dpi{
    "\xFF\xD8\xFF\xE0\0\x10JFIF\0\1\1\1\1\x2C\1\x2C\0\0", 20};

// Rows of 8-bit samples: grey with 1 plane, RGB with 3.
struct picture {
    int width = 0, height = 0, planes = 0;
    std::string pixels;

    // Waves that differ in each plane, with some noise.
    static picture waves(int width, int height, int planes, unsigned noise = 8)
    {
        picture made{width, height, planes};
        std::uint32_t seed = 1;
        for (int i = 0; i < width * height * planes; ++i) {
            const int x = i / planes % width, y = i / planes / width, plane = i % planes;
            seed = seed * 1664525 + 1013904223;
            const double wave = 120 + 100 * std::sin(x / (19.0 + 7 * plane)) * std::cos(y / 23.0);
            made.pixels += static_cast<char>(static_cast<unsigned>(wave) + (seed >> 24) % noise);
        }
        return made;
    }

    // As djpeg decodes the file, which it must do without a warning.
    static picture of_jpeg(const std::string &file)
    {
        return of_pnm(run_host_tool("djpeg -pnm", file));
    }
    static picture of_pnm(const std::string &pnm)
    {
        picture made;
        int kind = 0, header = 0;
        std::sscanf(pnm.substr(0, 30).c_str(), "P%d %d %d 255%n", &kind, &made.width, &made.height,
                    &header);
        made.planes = kind == 6 ? 3 : 1;
        made.pixels = header > 0 ? pnm.substr(header + 1) : "";
        return made;
    }

    std::string pnm() const
    {
        return (planes == 1 ? "P5\n" : "P6\n") + std::to_string(width) + " " +
               std::to_string(height) + "\n255\n" + pixels;
    }
    std::string cjpeg(const std::string &options = {}) const
    {
        return run_host_tool("cjpeg " + options, pnm());
    }

    // With the resolution that files of scanned pages have.
    std::string page_file(int dpi) const { return page_file(dpi, dpi); }
    std::string page_file(int dpi_x, int dpi_y) const
    {
        std::string file = cjpeg();
        const char density[] = {1, char(dpi_x >> 8), char(dpi_x), char(dpi_y >> 8), char(dpi_y)};
        constexpr int density_offset = 13;  // its unit comes first
        return file.replace(density_offset, sizeof density, density, sizeof density);
    }

    // One sample, from 0 to 255.
    int at(int x, int y, int plane = 0) const
    {
        return static_cast<std::uint8_t>(pixels.at((y * width + x) * planes + plane));
    }

    struct distance {
        int largest;
        double mean;
    };
    // How much the samples differ, over the rows and columns that both pictures have.
    distance distance_to(const picture &other) const
    {
        const int columns = std::min(width, other.width), rows = std::min(height, other.height);
        distance found{};
        for (int i = 0; i < columns * rows * planes; ++i) {
            const int x = i / planes % columns, y = i / planes / columns;
            const int step = std::abs(at(x, y, i % planes) - other.at(x, y, i % planes));
            found = {std::max(found.largest, step),
                     found.mean + 1.0 * step / (columns * rows * planes)};
        }
        return found;
    }
};

// Bytes in the firmware's memory, where the codec can reach them.
struct dma_buffer {
    explicit dma_buffer(int size) : data{jpeg_calloc_aligned(nullptr, size)}, size{size} {}
    explicit dma_buffer(const std::string &bytes) : dma_buffer{static_cast<int>(bytes.size())}
    {
        std::memcpy(data.get(), bytes.data(), bytes.size());
    }
    std::uint8_t *get() const { return data.get(); }
    // The first bytes.
    std::string text(int length) const
    {
        return {reinterpret_cast<char *>(get()), std::size_t(length)};
    }

    mem_owner<std::uint8_t> data;
    int size;
};

// Expects that a test gives all memory back, and misuses no device.
class jpeg_test : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        jpegdrvr_init();
        in_use_ = in_use();
    }
    void TearDown() override
    {
        EXPECT_EQ(in_use(), in_use_);
        EXPECT_EQ(machine::misuse_count(), 0u);
    }

private:
    static std::uint32_t in_use()
    {
        return mlimiter_by_name("syslimiter")->current + mlimiter_by_name("uncached")->current;
    }

    std::uint32_t in_use_ = 0;
};
