#include "common/copy/settings/copy_counters.h"

#include "common/base/debug/dbg.h"
#include "common/copy/settings/copy_conf.h"
#include "common/pages/job/copier_state.h"
#include "common/pages/settings/page_counters.h"
#include "common/scan/manager/scan_counts.h"
#include "common/settings/nvram/stored_record.h"

namespace {

constexpr std::uint32_t record_version = 1;

stored_record<pageNumStatic> counters;

// Doesn't call plat_check_restore_pending(), so that the panel's restore of the defaults keeps the
// counters. nvram_reset_all_except_platform() clears them.
int load(nvram_init_type_t init_type, std::uint32_t, void *location, std::uint32_t, std::uintptr_t)
{
    return init_type == NVRAM_OK ? counters.take(location) : counters.put({}, location);
}

// In the order of page_counter.
constexpr copy_counter copy_counter_of[page_counter_count] = {
    copied_pages,       copied_a5,           copied_a4_letter,
    copied_legal_folio, copied_b5_executive, copied_other,
};

}  // namespace

void copyapp_count_copy_page(media_size_t size)
{
    counters.change([=](pageNumStatic &pages) {
        ++pages.count[copied_pages];
        ++pages.count[copy_counter_of[page_counter_of(size)]];
    });
}

void copyapp_count_copy_scans(std::uint32_t flatbed, std::uint32_t feeder)
{
    counters.change([=](pageNumStatic &pages) {
        pages.count[copy_flatbed_scans] += flatbed;
        pages.count[copy_feeder_scans] += feeder;
    });
}

scan_page_counts Scanman_get_fp_scan_counts()
{
    return {counters->count[all_flatbed_scans], counters->count[all_feeder_scans]};
}

void Scanman_set_fp_scan_counts(const scan_page_counts &counts)
{
    counters.change([&](pageNumStatic &pages) {
        pages.count[all_flatbed_scans] = counts.flatbed;
        pages.count[all_feeder_scans] = counts.feeder;
    });
}

pageNumStatic copyapp_get_fp_copy_counts()
{
    return *counters;
}

std::uint32_t copyapp_get_total_copy_pages()
{
    return counters->count[copied_pages];
}

std::uint32_t copyapp_get_copy_flatbed_scans()
{
    return counters->count[copy_flatbed_scans];
}

std::uint32_t copyapp_get_scan_only_flatbed_scans()
{
    return counters->count[all_flatbed_scans] - counters->count[copy_flatbed_scans];
}

int copyapp_clear_page_counts()
{
    int result = counters.change([](pageNumStatic &pages) { pages = {}; });
    if (result != 0)
        dbg_printf("ACL:clear scan and copy page error(0x%x)\n", result);
    return result;
}

void copy_counters_init()
{
    counters.open("CNUM", record_version, load);
}
