#include "common/copy/settings/copy_oids.h"

#include "common/copy/settings/copy_conf.h"
#include "common/settings/oid/oid.h"
#include "common/settings/oid/oid_names.h"

namespace {

template <copy_counter counter>
int get_count(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(copyapp_get_fp_copy_counts().count[counter]);
}

// The OID is for `contrast`, which is only stored. What makes copies darker is `brightness`.
int get_light_dark(oid_t, std::uint32_t, oid_reply &reply)
{
    return reply.put(copyapp_nvram_get_saved_copy_conf().contrast);
}

int set_light_dark(oid_t, std::uint32_t, const oid_value &value)
{
    return copyapp_nvram_set_contrast(value.number) ? 0 : OID_ERROR;
}

constexpr oid_callback_entry_t entries[] = {
    {OID_SCAN_COPY_TOTAL_FBSCAN_PAGE_COUNT, get_count<copy_flatbed_scans>},
    {OID_SCAN_COPY_TOTAL_ADFSCAN_PAGE_COUNT, get_count<copy_feeder_scans>},
    {OID_SCAN_COPY_A5_PAGE_COUNT, get_count<copied_a5>},
    {OID_SCAN_COPY_A4_LETTER_PAGE_COUNT, get_count<copied_a4_letter>},
    {OID_SCAN_COPY_LEGAL_FOLIO_PAGE_COUNT, get_count<copied_legal_folio>},
    {OID_SCAN_COPY_B5_EXECUTIVE_PAGE_COUNT, get_count<copied_b5_executive>},
    {OID_SCAN_COPY_OTHER_PAGE_COUNT, get_count<copied_other>},
    {OID_SCAN_COPY_TOTAL_PAGE_COUNT, get_count<copied_pages>},
    {OID_SCAN_SCAN_TOTAL_FBSCAN_PAGE_COUNT, get_count<all_flatbed_scans>},
    {OID_SCAN_SCAN_TOTAL_ADFSCAN_PAGE_COUNT, get_count<all_feeder_scans>},
    {OID_SCAN_COPY_LIGHT_DARK, get_light_dark, set_light_dark},
};

}  // namespace

void copy_oids_init()
{
    oid_register(entries);
}
