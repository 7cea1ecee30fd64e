// scan_counters_stand_in.cpp: every counter reads 0, until the copier's settings keep them.
#include "common/scan/counters/scan_counters.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"

namespace {

// One callback serves every counter below, so it ignores which OID is asked for. The braces make
// the reply a 32-bit value.
int get_zero(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(std::uint32_t{0});
}

constexpr oid_callback_entry_t counters[] = {
    {OID_SCAN_COPY_TOTAL_FBSCAN_PAGE_COUNT, get_zero},
    {OID_SCAN_COPY_TOTAL_ADFSCAN_PAGE_COUNT, get_zero},
    {OID_SCAN_COPY_A5_PAGE_COUNT, get_zero},
    {OID_SCAN_COPY_A4_LETTER_PAGE_COUNT, get_zero},
    {OID_SCAN_COPY_LEGAL_FOLIO_PAGE_COUNT, get_zero},
    {OID_SCAN_COPY_B5_EXECUTIVE_PAGE_COUNT, get_zero},
    {OID_SCAN_COPY_OTHER_PAGE_COUNT, get_zero},
    {OID_SCAN_COPY_TOTAL_PAGE_COUNT, get_zero},
    {OID_SCAN_SCAN_TOTAL_FBSCAN_PAGE_COUNT, get_zero},
    {OID_SCAN_SCAN_TOTAL_ADFSCAN_PAGE_COUNT, get_zero},
};

// Kept in memory only, so both counts start at 0 with the program. The OIDs above don't read it
// and report 0 whatever it holds.
scan_page_counts scanned{};

}  // namespace

void scan_counter_oids_init()
{
    oid_register(counters);
}

scan_page_counts Scanman_get_fp_scan_counts()
{
    return scanned;
}

// Replaces both counts at once. To add a page, the caller gets them, changes one and sets them
// again.
void Scanman_set_fp_scan_counts(const scan_page_counts &counts)
{
    scanned = counts;
}
