#include "common/pages/settings/page_counters.h"

#include "common/settings/nvram/stored_record.h"

namespace {

constexpr std::uint32_t record_version = 1;

struct counts {
    std::uint32_t pages[page_counter_count] = {};
};

stored_record<counts> counters;
counts in_flash;  // what readers get, so that no power failure takes back a count that they saw

int load_counters(nvram_init_type_t init_type, std::uint32_t, void *location, std::uint32_t,
                  std::uintptr_t)
{
    if (init_type == NVRAM_OK)
        return counters.take(location);
    // At the start these are zeros; at a reset of the settings, the counts so far.
    return counters.put(*counters, location);
}

// Writing for each sheet does the flash no harm: it erases a block once in some 20,000 sheets.
template <typename Change>
void store(Change change)
{
    counters.change(change);
    nvram_flush();
    in_flash = *counters;
}

}  // namespace

page_counter page_counter_of(media_size_t size)
{
    const media_size_row *row = media_size_find(size == media_folio_alias ? media_folio : size);
    return row ? row->counter : pages_other;
}

std::uint32_t page_counters_get(page_counter counter)
{
    return in_flash.pages[counter];
}

void page_counters_add(media_size_t size)
{
    store([=](counts &stored) {
        ++stored.pages[pages_total];
        ++stored.pages[page_counter_of(size)];
    });
}

void page_counters_clear()
{
    store([](counts &stored) { stored = {}; });
}

void page_counters_init()
{
    counters.open("PCNT", record_version, load_counters);
    in_flash = *counters;
}
