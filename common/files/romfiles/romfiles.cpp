#include "common/files/romfiles/romfiles.h"

#include <cstdlib>
#include <optional>
#include <string>

#include "common/files/datafs/datafs.h"

namespace {

// Takes a line with the keyword off the table, and returns what stands behind the keyword.
std::optional<std::string_view> take_line(std::string_view &table, std::string_view keyword)
{
    std::size_t end = table.find('\n');
    if (!table.starts_with(keyword) || end == std::string_view::npos)
        return std::nullopt;
    std::string_view value = table.substr(keyword.size(), end - keyword.size());
    table.remove_prefix(end + 1);
    return value;
}

// Enters the first file and takes it off the table. Returns false at the end.
bool add_next(std::string_view &table)
{
    if (!take_line(table, "ROMOBJ: "))
        return false;
    auto option = take_line(table, "OPTION: ");
    if (!option || !take_line(table, "SOURCE: "))
        return false;
    auto length_text = take_line(table, "LENGTH: ");
    if (!length_text)
        return false;
    auto target = take_line(table, "TARGET: ");
    std::size_t length = std::strtoul(std::string{*length_text}.c_str(), nullptr, 0);
    if (!target || length > table.size())
        return false;
    bool is_gzip = option->find("gzip") != std::string_view::npos;
    std::string path = "/";
    path += *target;
    datafs_add_file(path.c_str(), table.data(), length, is_gzip);
    table.remove_prefix(length);
    return true;
}

}  // namespace

void romfiles_add(std::string_view table)
{
    while (add_next(table))
        ;
}

void romfiles_init()
{
    romfiles_add(romfiles_table());
}
