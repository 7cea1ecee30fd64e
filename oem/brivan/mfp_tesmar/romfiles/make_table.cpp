// make_table.cpp: builds the ROM object table. common/files/romfiles/romfiles.h describes it.
//
//     make_romfiles OBJECTS TABLE FOLDER...
//
// OBJECTS lists the files: how each is stored ("gzip" or "plain"), its path in the printer, and its
// path in the folders when that differs. A file that no folder has is left out.
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>
#include <span>
#include <sstream>
#include <string>

#include <zlib.h>

namespace {

constexpr int gzip_window = 15 + 16;  // the largest, and a gzip header

std::string compress(std::string data)
{
    z_stream stream{};
    deflateInit2(&stream, Z_BEST_COMPRESSION, Z_DEFLATED, gzip_window, MAX_MEM_LEVEL,
                 Z_DEFAULT_STRATEGY);
    std::string member(deflateBound(&stream, data.size()), '\0');
    stream.next_in = reinterpret_cast<Bytef *>(data.data());
    stream.avail_in = static_cast<uInt>(data.size());
    stream.next_out = reinterpret_cast<Bytef *>(member.data());
    stream.avail_out = static_cast<uInt>(member.size());
    deflate(&stream, Z_FINISH);
    member.resize(stream.total_out);
    deflateEnd(&stream);
    return member;
}

std::string identifier(const std::string &target)
{
    std::string text;
    for (char ch : target)
        text += ch == '/' ? "__" : ch == '.' ? "_" : std::string{ch};
    return text;
}

// From the first folder that has the file. Empty when none has.
std::string read_file(const std::string &source, std::span<char *> folders)
{
    for (std::filesystem::path folder : folders) {
        if (std::ifstream file{folder / source, std::ios::binary})
            return {std::istreambuf_iterator<char>{file}, {}};
    }
    return {};
}

void add_object(std::ostream &table, const std::string &line, std::span<char *> folders)
{
    std::string storage, target, source;
    std::istringstream{line} >> storage >> target >> source;
    if (source.empty())
        source = target;
    std::string data = read_file(source, folders);
    if (data.empty())
        return;
    bool is_gzip = storage == "gzip";
    if (is_gzip)
        data = compress(data);
    table << "ROMOBJ: " << identifier(target) << "\nOPTION: " << (is_gzip ? "gzip" : "")
          << "\nSOURCE: " << source << "\nLENGTH: " << data.size() << "\nTARGET: " << target << '\n'
          << data;
}

}  // namespace

int main(int argc, char **argv)
{
    if (argc < 4)
        return 2;
    std::ifstream objects{argv[1]};
    std::ofstream table{argv[2], std::ios::binary};
    for (std::string line; std::getline(objects, line);) {
        if (!line.starts_with('#'))
            add_object(table, line, {argv + 3, argv + argc});
    }
    table << '\0';
    table.close();
    if (objects.bad() || !table) {
        std::cerr << "make_romfiles: can't build " << argv[2] << '\n';
        return 1;
    }
}
