/*
 * Copies the base addresses and numbers of the fuse banks from the configuration into two tables,
 * which the lookups then read. Bases are kept by position in the configuration, numbers by the
 * bank's own index, so the arguments of the two lookups aren't interchangeable.
 */
#include "common/devices/efuse/efuse.h"

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/devices/config/efuse_config.h"

namespace {

constexpr unsigned most_banks = 5;

std::uint32_t *bank_bases = nullptr;
std::uint32_t bank_ids[most_banks];

}  // namespace

unsigned efuse_table_load()
{
    unsigned count = efuse_bank_count();
    DBG_ASSERT(count <= most_banks);
    // A repeated call keeps the array and fills it again.
    if (!bank_bases)
        bank_bases = static_cast<std::uint32_t *>(mem_malloc(count * sizeof *bank_bases));
    if (!bank_bases)
        return 0;
    for (unsigned position = 0; position < count; ++position) {
        const efuse_bank_t *bank;
        efuse_config(position, &bank);
        bank_bases[position] = bank->base;
        bank_ids[bank->index] = bank->bank;
    }
    return count;
}

std::uint32_t efuse_bank_base(unsigned position)
{
    DBG_ASSERT(bank_bases && position < efuse_bank_count());
    return bank_bases[position];
}

std::uint32_t efuse_bank_id(unsigned index)
{
    DBG_ASSERT(index < most_banks);
    return bank_ids[index];
}
