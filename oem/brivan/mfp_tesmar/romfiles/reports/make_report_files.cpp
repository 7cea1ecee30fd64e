// make_report_files.cpp: makes the prebuilt print files of the reports, which the printer carries
// in "/data/intpage".
//
//     make_report_files FOLDER
#include <filesystem>
#include <fstream>
#include <iostream>
#include <map>
#include <string>

#include "common/print/reports/menu/menu_files.h"
#include "common/print/reports/menu/menu_layout.h"
#include "common/print/reports/pages/wifi_wizard.h"
#include "common/print/reports/writer/chinese.h"
#include "common/print/reports/writer/environment.h"
#include "common/print/reports/writer/frame.h"
#include "common/print/reports/writer/text.h"
#include "common/system/platform/product.h"
#include "oem/brivan/mfp_tesmar/romfiles/reports/artwork.h"
#include "oem/brivan/mfp_tesmar/romfiles/reports/typeface.h"

namespace {

// The contents of the files, by their paths in the printer.
std::map<std::string, std::string> files;

void make_file(const char *path, auto write)
{
    // As `auto` makes this a template, each type of `write` has its own buffer. A later call with
    // the same type overwrites it, so the contents are copied into `files` below.
    static std::uint8_t buffer[ipage_buffer_size];
    ipage_writer writer{.buffer = buffer};
    write(writer);
    // Checked once, after the whole file, so the writing functions needn't test for a full buffer
    // themselves. A file cut short never gets into `files`.
    if (writer.failed)
        throw std::runtime_error{std::string{path} + " is too large"};
    files[path] = as_text({buffer, writer.used});
}

void write_chinese_job_head(ipage_writer &writer)
{
    // The character at index i gets the code i + 1.
    constexpr std::uint16_t first_code = 1;  // as chinese.h numbers them
    ipage_put_string(writer, ipage_long_pjl_header());
    ipage_open_session(writer);
    // Neither the page nor the job is ended here: what follows this head in a print file continues
    // the page and can use the font.
    ipage_begin_page(writer, {.source = xl_automatic_media_source, .type = "PLAIN", .size = "A4"});
    typeface{micro_hei_path}.download(writer, ipage_second_font_name, ipage_second_font_symbol_set,
                                      ipage_chinese_characters(), first_code);
}

// A file for each language and region.
void make_menu_files(const menu_file_family &family, const menu_page &page)
{
    std::string_view series = family.machine_type ? ipage_series_name(family.machine_type) : "";
    for (menu_model language : {menu_model{0}, menu_model{menu_in_chinese}}) {
        for (menu_model region : {menu_model{0}, menu_model{menu_europe}}) {
            // Two languages by two regions give four models for a family. Should two of them have
            // the same path, the later file replaces the earlier.
            menu_model model = family.features | language | region;
            make_file(menu_path_of(family, model).text,
                      [&](ipage_writer &writer) { menu_write_page(writer, page, model, series); });
        }
    }
}

// The pages take the first two files in, so these have to exist before.
void make_files()
{
    make_file(ipage_logo_path, write_logo);
    make_file(ipage_job_head_path, write_chinese_job_head);
    for (const product_demo_page &demo : product.demo_pages)
        make_file(demo.path, [&](ipage_writer &writer) { write_demo_page(writer, demo.series); });
    for (bool is_chinese : {false, true})
        make_file(ipage_wizard_path(is_chinese),
                  [&](ipage_writer &writer) { write_wizard_page(writer, is_chinese); });
    for (const menu_file_family &family : menu_page_2_files)
        make_menu_files(family, menu_get_page(2));
    make_menu_files(menu_whole_chart_files, menu_get_whole_chart());
}

void save_files(const std::filesystem::path &folder)
{
    std::filesystem::create_directories(folder);
    for (const auto &[path, data] : files) {
        // Only the last part of the printer's path is kept, so file names have to differ even
        // between directories.
        std::ofstream file{folder / std::filesystem::path{path}.filename(), std::ios::binary};
        // The flush brings out a write error here; the destructor of the stream would hide it.
        if (!(file << data << std::flush))
            throw std::runtime_error{"can't write into " + folder.string()};
    }
}

}  // namespace

// --- what the page writer needs of this program: see environment.h

void ipage_log(const char *, ...) {}

int ipage_append_file(ipage_writer &writer, const char *path)
{
    // Throws when the file hasn't been made yet, so a wrong order in make_files ends the program
    // with an error instead of leaving a gap in a page.
    const std::string &data = files.at(path);
    ipage_put_string(writer, data);
    return static_cast<int>(data.size());
}

int main(int argc, char **argv)
try {
    if (argc != 2)
        return 2;
    // Everything is built in memory first, so a page that fails leaves the folder untouched.
    make_files();
    save_files(argv[1]);
} catch (const std::exception &error) {
    std::cerr << "make_report_files: " << error.what() << '\n';
    return 1;
}
