#include "common/base/debug/memlog_filter.h"

#include <algorithm>
#include <charconv>

#include "common/base/debug/dbg.h"

namespace {

constexpr std::size_t shortest_prefix = 18;  // of a record: its number and its time

// Columns of a block's line. The last two are counted from the end.
constexpr std::size_t file_column = 12;
constexpr std::size_t size_column = 9;
constexpr std::size_t time_column = 15;

constexpr unsigned most_files = 20;

// A copy of the text, since the log may change while it is printed.
template <std::size_t capacity>
struct short_text {
    char characters[capacity];
    std::size_t length;

    void set(std::string_view text) { length = text.copy(characters, capacity); }
    std::string_view get() const { return {characters, length}; }
};

struct {
    bool by_size;
    bool by_time;
    bool free_blocks;
    std::uint32_t smallest;
    std::uint32_t earliest;
    unsigned files;
    short_text<32> file_names[most_files];

    // The latest blocks seen, to print a free block between its neighbours.
    short_text<128> in_use;
    short_text<128> free;
} filter;

void print(std::string_view line)
{
    dbg_printf("%.*s", static_cast<int>(line.size()), line.data());
}

std::string_view skip_blanks(std::string_view text)
{
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    return text;
}

std::uint32_t number_before_end(std::string_view text, std::size_t column)
{
    std::uint32_t number = 0;
    std::string_view digits = skip_blanks(text.substr(text.size() - std::min(column, text.size())));
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return number;
}

// Takes block after block, and prints a free one when its neighbour behind it arrives.
void print_free_between_neighbours(std::string_view block)
{
    if (block.starts_with("--")) {
        filter.free.set(block);
        return;
    }
    if (filter.in_use.length > 0 && filter.free.length > 0) {
        print(filter.in_use.get());
        print(filter.free.get());
        print(block);
    }
    filter.in_use.set(block);
    filter.free.length = 0;
}

void print_block(std::string_view block)
{
    if (filter.free_blocks)
        print_free_between_neighbours(block);
    if (block.starts_with("--"))
        return;
    if (filter.by_size && number_before_end(block, size_column) >= filter.smallest)
        print(block);
    if (filter.by_time && number_before_end(block, time_column) >= filter.earliest)
        print(block);
    std::string_view file = skip_blanks(block.substr(std::min(file_column, block.size())));
    for (unsigned i = 0; i < filter.files; ++i)
        if (file.starts_with(filter.file_names[i].get()))
            print(block);
}

}  // namespace

void memlog_print_line(std::string_view line)
{
    bool filters = filter.by_size || filter.by_time || filter.free_blocks || filter.files > 0;
    std::size_t prefix = std::min(line.find_first_not_of(" 0123456789"), line.size());
    std::string_view text = line.substr(prefix);
    bool is_block = prefix >= shortest_prefix && (text.starts_with("++") || text.starts_with("--"));
    if (filters && is_block)
        print_block(text);
    else
        print(line);
}

void memlog_filter_by_size(std::uint32_t smallest)
{
    filter.by_size = true;
    filter.smallest = smallest;
}

void memlog_filter_by_time(std::uint32_t earliest)
{
    filter.by_time = true;
    filter.earliest = earliest;
}

void memlog_filter_by_file(std::string_view name)
{
    if (filter.files < most_files)
        filter.file_names[filter.files++].set(name);
}

void memlog_filter_free_blocks()
{
    filter.free_blocks = true;
}

void memlog_clear_filters()
{
    filter = {};
}
