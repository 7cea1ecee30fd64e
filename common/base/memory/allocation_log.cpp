#include "common/base/memory/allocation_log.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "common/base/shell/cmd.h"
#include "kits/kernel/guards.h"

namespace {

constexpr int most_entries = 10000;

struct mem_log_entry_t {
    const void *block;
    std::uint32_t size;
    std::uint16_t line;
    bool in_use;
    char file[26];
};

struct {
    tx_mutex lock;
    bool on = false;
    mem_log_entry_t entries[most_entries];
} mem_log;

}  // namespace

void mem_log_init()
{
    tx_mutex_create(mem_log.lock, "allocation log", false);
    std::memset(mem_log.entries, 0, sizeof mem_log.entries);
}

void mem_log_enable(bool on)
{
    mem_log.on = on;
}

void mem_log_add(const void *block, std::uint32_t size, const char *file, int line)
{
    if (!mem_log.on)
        return;
    mutex_guard guard{mem_log.lock};
    auto *entry = std::ranges::find(mem_log.entries, false, &mem_log_entry_t::in_use);
    if (entry == std::end(mem_log.entries))
        return;
    // Keep the end of a long path: it identifies the file.
    constexpr std::size_t longest = sizeof entry->file - 1;
    std::size_t length = std::strlen(file);
    std::strcpy(entry->file, file + (length > longest ? length - longest : 0));
    entry->block = block;
    entry->size = size;
    entry->line = static_cast<std::uint16_t>(line);
    entry->in_use = true;
}

void mem_log_remove(const void *block)
{
    if (!mem_log.on || !block)
        return;
    mutex_guard guard{mem_log.lock};
    auto *entry = std::ranges::find(mem_log.entries, block, &mem_log_entry_t::block);
    if (entry == std::end(mem_log.entries))
        return;
    entry->block = nullptr;
    entry->in_use = false;
}

void mem_log_show()
{
    mutex_guard guard{mem_log.lock};
    std::uint32_t total = 0;
    int number = 0;
    for (const mem_log_entry_t &entry : mem_log.entries) {
        if (!entry.in_use)
            continue;
        cmd_printf("%5d 0x%p len:%6d file:%s line:%d\n", number++, entry.block, entry.size,
                   entry.file, entry.line);
        total += entry.size;
    }
    cmd_printf("Total: %d\n", total);
}
