// Whatever bytes the flash holds, the store opens, and keeps from then on what it is given.
#include "common/settings/nvram/block_store.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <set>
#include <vector>

// Memory comes from the host. Stores keep their blocks, so each run frees the rest.
static std::set<void *> allocated;

static void *allocate(std::size_t size)
{
    // Each block is noted in the set, so that what the stores never free can be found after the
    // run.
    return *allocated.insert(std::calloc(1, size)).first;
}

void *mem_calloc_limited(mlimiter_t *, std::uint32_t count, std::uint32_t size, int, const char *,
                         int)
{
    return allocate(count * size);
}

void *mem_malloc_limited(mlimiter_t *, std::uint32_t size, int, const char *, int)
{
    return allocate(size);
}

void mem_free(void *pointer)
{
    allocated.erase(pointer);
    std::free(pointer);
}

void *operator new(std::size_t size, mlimiter_t *, const char *, int) noexcept
{
    // Being noexcept, a null from here makes the new expression give null without constructing
    // anything, which is the case that put() tests for.
    return allocate(size);
}

mlimiter_t *mlimiter_by_name(const char *)
{
    return nullptr;
}

namespace {

// The first 32 bytes of an area are for its header, which leaves 992 for records.
constexpr std::uint32_t areas = 2, area_size = 1024, page_size = 32;

class flash : public nv_memory {
public:
    bool read(std::uint32_t address, std::span<std::byte> data) override
    {
        std::ranges::copy(std::span{cells}.subspan(address, data.size()), data.begin());
        return true;
    }
    bool write(std::uint32_t address, std::span<const std::byte> data) override
    {
        for (std::byte byte : data)
            cells[address++] &= byte;
        return true;
    }
    bool erase(std::uint32_t address, std::uint32_t length) override
    {
        std::ranges::fill(std::span{cells}.subspan(address, length), nv_erased);
        return true;
    }

    std::vector<std::byte> cells = std::vector(areas * area_size, nv_erased);
};

// Corrects the area's header and the records' checksums, or no input would get past them.
void seal(std::span<std::byte> area)
{
    auto &header = *reinterpret_cast<nv_area_header_t *>(area.data());
    // The sequence stays as the input has it, so the input also decides how the areas are ordered.
    header = nv_area_header_make(header.sequence, area_size);
    std::span records = area.subspan(page_size);
    while (records.size() >= nv_record_overhead) {
        auto &record = *reinterpret_cast<nv_record_t *>(records.data());
        // Keeps lengths below 256, so that several records fit in an area: 0x1234 becomes 0x34, or
        // 52 bytes. A length of 0 is possible and stands for a deleted block.
        std::uint32_t length = record.header.length % 256;
        std::size_t size = nv_record_size(length);
        // The walk ends at the first record that would pass the end of the area; what lies there
        // stays as the input gave it.
        if (size > records.size())
            break;
        record.header.length = length;
        nv_record_seal(record);
        records = records.subspan(size);
    }
}

bool open(block_store &blocks, flash &memory)
{
    return blocks.open({"fuzz", &memory, 0, areas * area_size}, areas, page_size);
}

void expect(bool condition)
{
    // An abort is what the fuzzer reports as a crash, and unlike assert() it also works in builds
    // with NDEBUG.
    if (!condition)
        std::abort();
}

}  // namespace

// The first byte says which areas get sealed, a bit each. The others are what the flash holds.
static void try_content(const std::uint8_t *data, std::size_t size)
{
    static tx_mutex lock;
    flash memory;
    if (size > 0) {
        std::memcpy(memory.cells.data(), data + 1, std::min(size - 1, memory.cells.size()));
        for (std::uint32_t area = 0; area < areas; ++area) {
            // The shift binds tighter than the &, so a first byte of 2 seals just the second area
            // and 3 seals both.
            if (data[0] & 1u << area)
                seal(std::span{memory.cells}.subspan(area * area_size, area_size));
        }
    }

    block_store found{lock};
    expect(open(found, memory));
    // The content found may fill the log already. Then a new block isn't allowed in, and there is
    // nothing more to check.
    if (!found.has_room("mine", 4))
        return;
    found.put(nv_record_make("mine", 1, "kept", 4));
    expect(found.write_changes());

    block_store again{lock};
    expect(open(again, memory));
    for (const nvram_handle_t *block = found.first(); block; block = block->next) {
        // The blocks in RAM are the measure for what the second store reads from the same cells. A
        // deleted one may be missing there, as a restarted log leaves it out.
        const nvram_handle_t *kept = again.find(block->record->label);
        std::uint32_t length = block->record->header.length;
        expect(length == 0 ||
               (kept && kept->record->header.length == length &&
                std::memcmp(kept->record->body(), block->record->body(), length) == 0));
    }
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    try_content(data, size);
    // Both stores are gone by now, so nothing uses these blocks any more. mem_free() takes each
    // from the set, which ends the loop and keeps memory from growing over many runs.
    while (!allocated.empty())
        mem_free(*allocated.begin());
    return 0;
}
