/*
 * Keeps lines of text in a flash partition that is split into two areas. Adding a line just queues
 * it in RAM; backup_log_write_lines() later empties the queue from its head into free slots, and
 * backup_log_read() hands the stored lines to a reader. The position isn't stored but found again
 * by looking for erased slots. backup_log_open() has to come first, since all addresses are worked
 * out from its partition.
 */
#include "common/settings/nvram/backup_log.h"

#include <cstring>

#include "common/base/digest/checksum.h"
#include "common/base/lists/slist.h"
#include "common/base/memory/memory.h"

namespace {

constexpr std::uint32_t slot_size = 128;
constexpr std::uint32_t areas = 2;

struct log_slot {
    std::uint32_t checksum;
    std::uint8_t length;
    char text[slot_size - 5];
};
static_assert(sizeof(log_slot) == slot_size);

struct waiting_line {
    slist_node node;
    log_slot slot;
};

struct {
    nv_partition_t partition = {};
    slist_t waiting;

    // Where the next line goes. It is looked for when the first one is written.
    bool place_known = false;
    std::uint32_t area = 0;
    std::uint32_t slot = 0;
} backup_log;

std::uint32_t area_size()
{
    return backup_log.partition.size / areas;
}

std::uint32_t slots()
{
    return area_size() / slot_size;
}

std::uint32_t address_of(std::uint32_t area, std::uint32_t slot)
{
    // With a partition of 128 KiB an area has 65536 bytes and 512 slots, so slot 3 of area 1 is at
    // start + 65536 + 384.
    return backup_log.partition.start + area * area_size() + slot * slot_size;
}

bool read_slot(std::uint32_t area, std::uint32_t slot, log_slot &content)
{
    return backup_log.partition.memory->read(address_of(area, slot),
                                             std::as_writable_bytes(std::span{&content, 1}));
}

std::uint32_t checksum_of(const log_slot &slot)
{
    // Covers the length, the text and its NUL, so 5 bytes for "abc". The caller must know that
    // length is below 123, or the sum would run past the slot.
    return static_cast<std::uint32_t>(
        inet_checksum(&slot.length, sizeof slot.length + slot.length + 1u));
}

// The first free slot from that one on, or slots().
std::uint32_t find_free(std::uint32_t area, std::uint32_t slot)
{
    for (; slot < slots(); ++slot) {
        log_slot content;
        // A slot that can't be read, or that holds a half-written line, is passed over: flash
        // cells take new content only after an erase.
        if (read_slot(area, slot, content) && nv_is_erased(std::as_bytes(std::span{&content, 1})))
            break;
    }
    return slot;
}

// Erases the other area, and continues there. If that fails, no more lines are kept in this run.
void SwitchToBackupLog()
{
    backup_log.area = (backup_log.area + 1) % areas;
    bool erased = backup_log.partition.memory->erase(address_of(backup_log.area, 0), area_size());
    backup_log.slot = erased ? 0 : slots();
}

// The area that is being filled. Whenever one is full, the other is erased at once, so one of them
// has room.
std::uint32_t current_area()
{
    if (backup_log.place_known)
        return backup_log.area;
    return find_free(0, 0) < slots() ? 0 : 1;
}

void find_place()
{
    backup_log.area = current_area();
    backup_log.slot = find_free(backup_log.area, 0);
    backup_log.place_known = true;
    if (backup_log.slot == slots())
        SwitchToBackupLog();
}

void write_slot(const log_slot &slot)
{
    if (!backup_log.place_known)
        find_place();
    if (backup_log.slot == slots())
        return;
    // Leaves the cells behind the NUL erased: a line of 10 characters takes 5 + 10 + 1 = 16 bytes
    // of its 128.
    std::size_t size = offsetof(log_slot, text) + slot.length + 1;
    backup_log.partition.memory->write(address_of(backup_log.area, backup_log.slot),
                                       std::as_bytes(std::span{&slot, 1}).first(size));
    backup_log.slot = find_free(backup_log.area, backup_log.slot + 1);
    if (backup_log.slot == slots())
        SwitchToBackupLog();
}

}  // namespace

void backup_log_open(const nv_partition_t &partition)
{
    backup_log.partition = partition;
}

bool backup_log_add(const char *text, std::size_t length)
{
    auto *line = static_cast<waiting_line *>(mem_calloc(1, sizeof(waiting_line)));
    if (!line)
        return false;
    line->slot.length = static_cast<std::uint8_t>(length);
    std::memcpy(line->slot.text, text, length);
    line->slot.checksum = checksum_of(line->slot);
    slist_append(&backup_log.waiting, &line->node);
    return true;
}

void backup_log_write_lines()
{
    while (slist_node *node = slist_pop_head(&backup_log.waiting)) {
        // The cast works because node is the first member of waiting_line. The owner frees the
        // line in any case, also when there is no partition and the line is dropped.
        mem_owner<waiting_line> line{reinterpret_cast<waiting_line *>(node)};
        if (backup_log.partition.size > 0)
            write_slot(line->slot);
    }
}

void backup_log_read(const std::function<void(const char *line)> &reader)
{
    std::uint32_t current = current_area();
    for (std::uint32_t area : {(current + 1) % areas, current}) {
        for (std::uint32_t slot = 0; slot < slots(); ++slot) {
            log_slot content;
            // The length is tested first, as the checksum and the NUL are looked up by it. Erased
            // cells read as ones, which makes a length of 255, so free slots already fail here.
            if (read_slot(area, slot, content) && content.length < sizeof content.text &&
                content.checksum == checksum_of(content) && content.text[content.length] == '\0')
                reader(content.text);
        }
    }
}
