// document_fixture.h: small documents for tests of the ports that feed the parsers.
#pragma once

#include <array>
#include <string>

#include "common/base/bytes/byte_writer.h"

constexpr std::size_t urf_page_header_size = 32;
constexpr unsigned urf_page_rows = 1748;

// URF pages of A6 at 300 dpi, each with a black bar whose height in rows tells it from others.
inline std::string urf_page(unsigned bar_rows = 20)
{
    constexpr unsigned width = 1240, height = urf_page_rows, dpi = 300, top = 100;
    std::array<std::uint8_t, urf_page_header_size> header{};
    byte_writer out{header};
    out.bytes(std::array<std::uint8_t, 4>{8, 0, 1, 4});  // 8-bit grey, one side, normal quality
    out.fill(8);
    out.be32(width);
    out.be32(height);
    out.be32(dpi);

    std::string page{as_text(header)};
    // Up to 256 equal rows are one: their number, then runs of up to 128 equal pixels. Both numbers
    // are one less than they mean.
    auto add_rows = [&](unsigned rows, char grey) {
        while (rows > 0) {
            const unsigned equal_rows = std::min(rows, 256u);
            page += static_cast<char>(equal_rows - 1);
            for (unsigned x = 0; x < width; x += 128) {
                const unsigned run = std::min(width - x, 128u);
                page += {static_cast<char>(run - 1), grey};
            }
            rows -= equal_rows;
        }
    };
    add_rows(top, '\xFF');
    add_rows(bar_rows, '\0');
    add_rows(height - top - bar_rows, '\xFF');
    return page;
}

// With 0 it doesn't say how many pages follow.
inline std::string urf_header(std::uint8_t pages)
{
    return std::string{"UNIRAST\0\0\0\0", 11} + static_cast<char>(pages);
}

inline std::string urf_document(std::uint8_t pages = 1, unsigned bar_rows = 20)
{
    std::string document = urf_header(pages);
    for (unsigned i = 0; i < pages; ++i)
        document += urf_page(bar_rows);
    return document;
}

// Stands in for the `receive` of a net_io_func_table, which says what the results mean: gives its
// data, and then behaves as `then` says.
struct test_sender {
    enum ending { ends, stays_silent, breaks };

    int receive(void *buffer, std::uint32_t size, std::uint32_t *timeout_ms)
    {
        if (std::size_t count = data.copy(static_cast<char *>(buffer), size)) {
            data.erase(0, count);
            return static_cast<int>(count);
        }
        *timeout_ms = then == breaks ? 1 : 0;
        return then == ends ? 0 : -1;
    }

    std::string data;
    ending then = ends;
};
