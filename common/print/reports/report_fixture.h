// report_fixture.h: builds reports on a board with the product's files, and reads their texts back.
#pragma once

#include <algorithm>
#include <bit>
#include <map>
#include <numeric>
#include <string>
#include <vector>

#include "common/base/shell/cmd.h"
#include "common/files/datafs/datafs.h"
#include "common/files/romfiles/romfiles.h"
#include "common/files/ufs/ufs.h"
#include "common/print/reports/collector.h"
#include "common/print/reports/pages/pages.h"
#include "common/print/reports/pages/report_page.h"
#include "common/print/reports/writer/chinese.h"
#include "common/print/reports/writer/text.h"
#include "common/system/platform/platform.h"
#include "machine/engine/sheet.h"
#include "machine/panel/panel_reader.h"
#include "oem/brivan/common/platform/machine_config.h"
#include "testing/board_fixture.h"
#include "testing/host_tool.h"
#include "testing/settings_store.h"

// Only China's reports are in Chinese.
constexpr plat_country country_with_english_reports = country_taiwan;

// Where a row of settings stands. The first in a section is row 0.
constexpr int settings_row_y(int section_y, int row)
{
    return section_y + ipage_first_row_offset + row * ipage_row_pitch;
}

// What one Text operator draws.
struct text_run {
    int x, y, end_x;
    float size;
    std::string text;  // UTF-8
};

struct page_texts : std::vector<text_run> {
    // The runs on a baseline, from `from_x` on, with "|" where there is a gap between them.
    std::string row(int y, int from_x = 0) const
    {
        std::vector<text_run> runs = *this;
        std::ranges::sort(runs, {}, &text_run::x);
        std::string line;
        for (int end = 0; const text_run &run : runs) {
            if (run.y != y || run.x < from_x)
                continue;
            line += (end != 0 && run.x > end ? "|" : "") + run.text;
            end = run.end_x;
        }
        return line;
    }

    int last_y() const { return std::ranges::max(*this, {}, &text_run::y).y; }
};

// Follows the streams of the jobs in a buffer, as far as their texts are concerned.
class text_reader {
public:
    explicit text_reader(byte_span jobs) : in_{jobs}
    {
        while (in_.left() > 0)
            read_token(in_.u8());
        EXPECT_FALSE(in_.failed());
    }

    std::vector<page_texts> pages;

private:
    using values = std::vector<std::uint32_t>;

    // The tag is an xl_type, whose low bits tell the type of its elements. Those of an array follow
    // their number, which is a value itself.
    values read_value(std::uint8_t tag)
    {
        using enum xl_type;
        const xl_type type{tag};
        const bool is_array = type >= ubyte_array && type < ubyte_xy;
        std::size_t count = 1;
        if (is_array)
            count = read_value(in_.u8())[0];
        else if (type >= ubyte_box)
            count = 4;
        else if (type >= ubyte_xy)
            count = 2;
        values elements(count);
        const auto element_type = static_cast<xl_type>(static_cast<int>(ubyte) | (tag & 7));
        const bool has_16_bits = element_type == uint16 || element_type == sint16;
        for (std::uint32_t &element : elements)
            element = element_type == ubyte ? in_.u8() : has_16_bits ? in_.le16() : in_.le32();
        return elements;
    }

    void read_token(std::uint8_t tag)
    {
        if (!is_in_stream_) {
            if (tag == ')')
                begin_stream();
        } else if (tag == xl_attribute_tag) {
            attributes_[xl_attr{in_.u8()}] = value_;
        } else if (tag == xl_long_data_tag || tag == xl_short_data_tag) {
            in_.skip(tag == xl_long_data_tag ? in_.le32() : in_.u8());
        } else if (tag >= static_cast<std::uint8_t>(xl_type::ubyte)) {
            value_ = read_value(tag);
        } else if (xl_op{tag} == xl_op::BeginPage) {
            pages.emplace_back();
        } else if (xl_op{tag} == xl_op::Text) {
            pages.back().push_back(current_run());
        } else if (xl_op{tag} == xl_op::EndSession) {
            is_in_stream_ = false;
        }
    }

    // Skips the rest of the stream's header, a line that begins with ")".
    void begin_stream()
    {
        while (in_.u8() != '\n') {
        }
        is_in_stream_ = true;
    }

    text_run current_run()
    {
        using enum xl_attr;
        const int x = attributes_[Point][0], y = attributes_[Point][1];
        const values &advances = attributes_[XSpacingData];
        text_run run{x, y, std::accumulate(advances.begin(), advances.end(), x),
                     std::bit_cast<float>(attributes_[CharSize][0])};
        for (std::uint32_t code : attributes_[TextData]) {
            bool is_latin = attributes_[SymbolSet][0] != ipage_second_font_symbol_set;
            machine::append_utf8(run.text, is_latin ? static_cast<char16_t>(code)
                                                    : ipage_chinese_characters().at(code - 1));
        }
        return run;
    }

    byte_reader in_;
    bool is_in_stream_ = false;
    values value_;
    std::map<xl_attr, values> attributes_;
};

// No text runs into the next one, or out of the area that both A4 and Letter can print.
inline void expect_tidy(const page_texts &page)
{
    // A4's width and Letter's length, less both margins: positions count from the first.
    constexpr int right_edge = 4961 - 200, bottom_edge = 6600 - 200;
    for (const text_run &run : page) {
        EXPECT_LE(run.end_x, right_edge) << run.text;
        EXPECT_LE(run.y, bottom_edge) << run.text;
        // The advance of a per cent sign is nearly twice as wide as the sign.
        const int end_of_ink = run.end_x - (run.text.ends_with('%') ? 30 : 0);
        for (const text_run &other : page) {
            if (&other != &run && other.y == run.y && other.x >= run.x) {
                EXPECT_LE(end_of_ink, other.x) << run.text << " runs into " << other.text;
            }
        }
    }
}

// Runs a builder, and reads its pages back. Checks their layout, and that they were counted.
inline std::vector<page_texts> build(auto builder, ipage_language language = ipage_english)
{
    static std::vector<std::uint8_t> buffer(ipage_buffer_size);
    ipage_writer writer{.buffer = buffer.data()};
    constexpr std::uint16_t any_product = 0;
    ipage_page_count = 0;
    builder(writer, any_product, language);
    EXPECT_FALSE(writer.failed);
    std::vector<page_texts> pages = text_reader{{writer.buffer, writer.used}}.pages;
    EXPECT_EQ(ipage_page_count, pages.size());
    std::ranges::for_each(pages, expect_tidy);
    return pages;
}

// What a phone reads from the sheet. Every fourth dot is enough for it.
inline std::string read_qr_code(const machine::sheet &sheet)
{
    constexpr unsigned step = 4;
    const unsigned width = sheet.size().width / step, height = sheet.size().length / step;
    std::string picture = "P5 " + std::to_string(width) + ' ' + std::to_string(height) + " 255\n";
    for (unsigned y = 0; y < height; ++y) {
        for (unsigned x = 0; x < width; ++x)
            picture += sheet.dot(x * step, y * step) ? '\0' : '\xFF';
    }
    return run_host_tool("zbarimg --quiet --raw --nodbus pgm:-", picture);
}

class report_test : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
        ufs_init();
        datafs_init();
        if (has_files)
            romfiles_init();
        start_platform();
    }

    // Makes the board another machine: see machine_config.h.
    void become(std::uint32_t configuration)
    {
        ASSERT_EQ(plat_set_config_item(PLAT_CONFIG_WORD, &configuration, sizeof configuration), 0);
    }

    bool has_files = true;
};
