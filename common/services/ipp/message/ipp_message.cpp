#include "common/services/ipp/message/ipp_message.h"

#include <algorithm>
#include <new>

#include "common/base/bytes/byte_writer.h"
#include "common/base/memory/memory.h"

// A message has hundreds of small items that all end together, so it cuts them from large blocks.
struct ipp_attr_grps::block {
    static constexpr std::size_t usual_size = 4096;

    block *older;
    std::byte *free;
    std::size_t left;
};

ipp_attr_grps::~ipp_attr_grps()
{
    while (block *freed = newest_block_) {
        newest_block_ = freed->older;
        mem_free(freed);
    }
}

void *ipp_attr_grps::allocate(std::size_t size)
{
    if (failed_)
        return nullptr;
    size = (size + alignof(block) - 1) & ~(alignof(block) - 1);
    if (!newest_block_ || newest_block_->left < size) {
        std::size_t room = std::max(size, block::usual_size);
        auto *memory = static_cast<std::byte *>(mem_malloc(sizeof(block) + room));
        failed_ = !memory;
        if (failed_)
            return nullptr;
        newest_block_ = new (memory) block{newest_block_, memory + sizeof(block), room};
    }
    newest_block_->left -= size;
    newest_block_->free += size;
    return newest_block_->free - size;
}

byte_span ipp_attr_grps::copy(byte_span bytes)
{
    auto *room = static_cast<std::uint8_t *>(allocate(bytes.size()));
    if (!room)
        return {};
    std::ranges::copy(bytes, room);
    return {room, bytes.size()};
}

template <typename Item>
void ipp_attr_grps::append(ipp_list<Item> &list, const Item &item)
{
    if (void *room = allocate(sizeof item))
        list.append(new (room) Item{item});
}

void ipp_attr_grps::add_group(ipp_tag tag)
{
    append(grp_, {.tag = tag});
}

void ipp_attr_grps::add_attr(std::string_view name)
{
    if (!failed_)
        append(grp_.last->attr, {.name = as_text(copy(as_byte_span(name)))});
}

void ipp_attr_grps::add_value(ipp_tag tag, byte_span data)
{
    if (!failed_)
        append(grp_.last->attr.last->val, {.tag = tag, .data = copy(data)});
}

void ipp_attr_grps::add_number(ipp_tag tag, std::uint32_t number)
{
    std::uint8_t bytes[sizeof number];
    byte_writer out{bytes};
    if (tag == ipp_tag::BOOLEAN)
        out.u8(number != 0);
    else
        out.be32(number);
    add_value(tag, out.written());
}

void ipp_attr_grps::add_range(std::uint32_t lower, std::uint32_t upper)
{
    std::uint8_t bytes[sizeof lower + sizeof upper];
    byte_writer out{bytes};
    out.be32(lower);
    out.be32(upper);
    add_value(ipp_tag::RANGE_OF_INTEGER, out.written());
}

const ipp_attr_grp *ipp_find_group(const ipp_attr_grps &message, ipp_tag tag)
{
    for (const ipp_attr_grp &group : message.groups()) {
        if (group.tag == tag)
            return &group;
    }
    return nullptr;
}

const ipp_attr *ipp_find_attr(const ipp_attr_grp *group, std::string_view name)
{
    if (!group)
        return nullptr;
    for (const ipp_attr &attribute : group->attr) {
        if (attribute.name == name)
            return &attribute;
    }
    return nullptr;
}

const ipp_attr *ipp_find_attr(const ipp_attr_grps &message, std::string_view name)
{
    for (const ipp_attr_grp &group : message.groups()) {
        if (const ipp_attr *attribute = ipp_find_attr(&group, name))
            return attribute;
    }
    return nullptr;
}
