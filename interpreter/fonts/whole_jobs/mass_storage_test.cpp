// Fonts that a job names by their file. The printer has no mass storage, so these tests add the
// files to the volume of the built-in ones. The formats are described in font_headers.cpp and
// bitmap_files.cpp.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "interpreter/fonts/resident/resident_fonts.h"
#include "interpreter/fonts/whole_jobs/pages_fixture.h"

namespace {

using namespace font_jobs;

// Both kinds map "A" to BLOCK and "B" to ACCENTED: a list by Unicode, or a table in Roman-8. Codes
// are stored less one, but for the last code of the table.
string truetype_file(bool has_list)
{
    constexpr int file_type = 0x12c;
    const truetype_font font{.em = 1000};
    string start = be16({0, file_type, 0, 0, 0, 0, 0x100, 0, 200}) + string(18, 0) +
                   be16({font.em, font.em / 2, 0, 0, 0x200, roman8, 'A' - 1, 'B', 0});
    string map = has_list ? be16({'A' - 1, 0, BLOCK, 'B' - 1, 0, ACCENTED, 0xfffe, 0, 0})
                          : be16({0, BLOCK, 0, ACCENTED});
    string tables = font.global_data(true);
    constexpr std::size_t directory_size = 6 + 6 + 2;
    std::size_t map_offset = start.size() + directory_size;
    return start + (has_list ? "CH" : "GH") + be32(map_offset) + "TT" +
           be32(map_offset + map.size()) + be16({0xffff}) + map + be32(tables.size()) + tables;
}

// It has no "A", and the L as its "B".
string bitmap_file()
{
    constexpr int table_offset = 74;
    string file = be16({0, 20, 0, 0, table_offset, 0, 0, 'A', 'B'}) + string(14, 0) +
                  be16({1, roman8, 200, 0, 400});
    file.resize(70);
    return file + be16({600, 600}) + be32(0) + be32(table_offset + 8) + be16({0, 4, 0, 4, 10, 40}) +
           bitmap_rows;
}

// `file` must outlive the run.
interpreter_settings with_file(const string &file)
{
    static const string path = "/fonts/" + pxl::name;
    static std::vector<ROMfile> files;
    files.assign(PDIbuiltInFiles().begin(), PDIbuiltInFiles().end());
    files.push_back({path.c_str(), as_byte_span(file).data(), std::uint32_t(file.size())});
    return {.on_start = [] { ROMsetFiles(files); }};
}

std::vector<string> jobs_that_print_b()
{
    const string associate_with_1 = "\033*c1D\033&n17W\1" + pxl::name;
    return {pcl_job(associate_with_1, "B"), xl_job("", xl::print("B", 0))};
}

TEST(MassStorageFonts, are_loaded_by_their_name)
{
    for (const string &job : jobs_that_print_b()) {
        for (bool has_list : {false, true})
            expect_glyph(only_page(job, with_file(truetype_file(has_list))), ACCENTED);
        expect_ink(only_page(job, with_file(bitmap_file())),
                   {origin.x, origin.y - 4, origin.x + 10, origin.y}, bitmap_coverage);
    }
}

TEST(MassStorageFonts, a_file_that_is_cut_short_does_no_harm)
{
    for (const string &file : {truetype_file(true), bitmap_file()})
        for (std::size_t size = 1; size < file.size(); size += 1 + file.size() / 12)
            for (const string &job : jobs_that_print_b()) {
                interpreter_run run = interpreter_run_job(job, with_file(file.substr(0, size)));
                EXPECT_EQ(run.exit_code, 0) << size;
                EXPECT_FALSE(run.has_leaked()) << size << run.console;
            }
}

TEST(MassStorageFonts, pcl_xl_cannot_remove_them)
{
    const string job = xl::job(xl::op(xl::RemoveFont, xl::text(xl::FontName, pxl::name)));
    EXPECT_THAT(interpreter_run_job(job, with_file(bitmap_file())).replies,
                testing::HasSubstr("MassStorageFontNotRemoved"));
}

}  // namespace
