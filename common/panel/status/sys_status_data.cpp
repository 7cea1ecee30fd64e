// sys_status_data.cpp: the parameters that go with a status.
#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "common/base/memory/memory.h"
#include "common/panel/status/sys_status.h"

// The parameters live in one growing text: after "int 7" and "str a b" it is
// "pt1=int&pv1=7&pt2=str&pv2=a%20b". The size counts the closing zero, so a block without
// parameters has size 1, and the next pair is written from cur_buffer_size - 1 on, over the old
// zero.
struct ui_sys_data_block_t {
    int param_count = 0;
    // Is 0 only until ui_sys_data_new() has got the buffer. It must not be 0 when a parameter is
    // added, because reserve() finds the new capacity by doubling.
    std::uint32_t cur_buffer_capacity = 0;
    std::uint32_t cur_buffer_size = 1;  // with the zero at its end
    mem_owner<char> data_buffer;
};

namespace {

constexpr std::uint32_t first_capacity = 32;
constexpr int most_parameters = 99;

// Makes room for `more` characters; the closing zero is already in the size. With "pt1=int&pv1=7"
// the size is 14, so 20 more need 34 bytes and the capacity goes from 32 to 64. On false the block
// is as it was.
bool reserve(ui_sys_data_block_t &block, std::uint32_t more)
{
    std::uint32_t capacity = block.cur_buffer_capacity;
    while (capacity < block.cur_buffer_size + more)
        capacity *= 2;
    if (capacity == block.cur_buffer_capacity)
        return true;
    auto *larger = static_cast<char *>(mem_malloc(capacity));
    if (!larger)
        return false;
    std::memcpy(larger, block.data_buffer.get(), block.cur_buffer_size);
    block.data_buffer.reset(larger);
    block.cur_buffer_capacity = capacity;
    return true;
}

// Measures the pair, makes room, then writes it. Size and count change last, so a failed call
// leaves the block as it was. The value goes in unchanged and must not contain "&";
// ui_sys_data_add_str() encodes it for that reason.
int ui_sys_data_add(ui_sys_data_block_t *block, const char *type, const char *value)
{
    // A null block or value is what a failed allocation in ui_sys_data_new() or
    // ui_sys_url_encode() leads to, so callers may add without checking first.
    if (!block || !value || block->param_count == most_parameters)
        return -1;
    int number = block->param_count + 1;
    // Used for measuring and for writing, so that the two lengths can't differ.
    auto write = [&](char *to, std::size_t size) {
        return std::snprintf(to, size, "%spt%d=%s&pv%d=%s", number > 1 ? "&" : "", number, type,
                             number, value);
    };
    std::uint32_t length = write(nullptr, 0);
    if (!reserve(*block, length))
        return -1;
    write(block->data_buffer.get() + block->cur_buffer_size - 1, length + 1);
    block->cur_buffer_size += length;
    block->param_count = number;
    return 0;
}

// Letters and digits stay; any other byte becomes "%" and two hexadecimal digits.
mem_owner<char> ui_sys_url_encode(const char *text)
{
    // Room for the worst case, in which each byte becomes three, and for the zero. Of the 10 bytes
    // for "a b", "a%20b" uses 6.
    auto *encoded = static_cast<char *>(mem_malloc(3 * std::strlen(text) + 1));
    char *end = encoded;
    for (; encoded && *text; ++text) {
        // isalnum() must not get a negative value, and "%02X" would print one with more than two
        // digits.
        auto byte = static_cast<unsigned char>(*text);
        if (byte < 0x80 && std::isalnum(byte))
            *end++ = *text;
        else
            end += std::sprintf(end, "%%%02X", byte);
    }
    if (encoded)
        *end = '\0';
    return mem_owner<char>{encoded};
}

}  // namespace

ui_sys_data_block_t *ui_sys_data_new()
{
    // Owned from here on, so that the block is freed when its buffer can't be had.
    mem_owner<ui_sys_data_block_t> block{new (mem_system) ui_sys_data_block_t};
    if (!block)
        return nullptr;
    block->data_buffer.reset(static_cast<char *>(mem_malloc(first_capacity)));
    if (!block->data_buffer)
        return nullptr;
    block->cur_buffer_capacity = first_capacity;
    *block->data_buffer = '\0';
    return block.release();
}

void ui_sys_data_free(ui_sys_data_block_t *block)
{
    mem_delete(block);
}

int ui_sys_data_add_int(ui_sys_data_block_t *block, int value)
{
    char digits[sizeof "-2147483648"];
    std::snprintf(digits, sizeof digits, "%d", value);
    return ui_sys_data_add(block, "int", digits);
}

int ui_sys_data_add_str(ui_sys_data_block_t *block, const char *text)
{
    // The encoded text is a temporary that lives until the call has returned; by then the block
    // has its own copy.
    return text ? ui_sys_data_add(block, "str", ui_sys_url_encode(text).get()) : -1;
}

ui_sys_data_block_t *ui_sys_data_from_args(int count, const char *const *args, int first)
{
    if (first >= count)
        return nullptr;
    mem_owner<ui_sys_data_block_t> block{ui_sys_data_new()};
    for (int i = first; i < count; i += 2) {
        std::string_view type{args[i]};
        // A type without a value after it leaves this null. The result then stays -1, and the
        // pairs gathered so far are dropped with the block.
        const char *value = i + 1 < count ? args[i + 1] : nullptr;
        int result = -1;
        if (value && type == "int")
            result = ui_sys_data_add_int(block.get(), std::atoi(value));
        else if (value && type == "str")
            result = ui_sys_data_add_str(block.get(), value);
        if (result != 0)
            return nullptr;
    }
    return block.release();
}

const char *ui_sys_data_text(const ui_sys_data_block_t *block)
{
    return block->data_buffer.get();
}

std::string ui_sys_data_fields(const ui_sys_data_block_t *block)
{
    if (!block)
        return {};
    return "&pcnt=" + std::to_string(block->param_count) + "&" + ui_sys_data_text(block);
}

std::string_view ui_sys_param_find(std::string_view text, std::string_view name)
{
    while (!text.empty()) {
        // "?" separates like "&", so "?module=scan" gives an empty field first, which matches no
        // name, and then "module=scan".
        std::string_view field = text.substr(0, text.find_first_of("&?"));
        // The last field has no separator after it; the limit keeps the cut within the text.
        text.remove_prefix(std::min(text.size(), field.size() + 1));
        // The "=" must follow at once, or "pt1" would also find "pt10=int". The value is returned
        // as it stands, still encoded.
        if (field.starts_with(name) && field.substr(name.size()).starts_with('='))
            return field.substr(name.size() + 1);
    }
    return {};
}
