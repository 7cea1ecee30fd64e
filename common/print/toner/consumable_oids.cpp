#include "common/print/toner/consumable_oids.h"

#include "common/print/toner/consumables.h"
#include "common/print/toner/toner.h"
#include "common/settings/oid/oid_names.h"

namespace {

std::uint32_t average_coverage_percent(const cartridge_counters &counters)
{
    std::uint64_t at_standard = std::uint64_t{counters.sheets} * toner_units_per_page;
    if (at_standard == 0)
        return 0;
    std::uint64_t used = std::uint64_t{counters.toner_used} * standard_coverage_percent;
    return static_cast<std::uint32_t>((used + at_standard / 2) / at_standard);
}

int get(oid_t oid, std::uint32_t index, oid_reply &reply)
{
    cartridge_record cartridge = toner_get_cartridge();
    const cartridge_counters &counters = cartridge.counters;
    switch (oid) {
    case OID_CONSUMABLE_MODEL_NAME:
        return reply.put(std::string_view{cartridge.model});
    case OID_CONSUMABLE_PERCENT_REMAINING:
        return reply.put(consumable_get_percent_remaining(index));
    case OID_CONSUMABLE_TOTAL_PAGES_PRINTED:  // as many pages at 5% would have taken that toner
        return reply.put(counters.toner_used / toner_units_per_page);
    case OID_CONSUMABLE_TOTAL_ACT_PRINTED:
        return reply.put(counters.sheets);
    case OID_CONSUMABLE_PERCENT_AVERAGE:
        return reply.put(average_coverage_percent(counters));
    case OID_CONSUMABLE_A4_COUNTER:
        return reply.put(counters.a4_letter_sheets);
    case OID_CONSUMABLE_A5_COUNTER:
        return reply.put(counters.a5_sheets);
    case OID_CONSUMABLE_B5_COUNTER:
        return reply.put(counters.b5_executive_sheets);
    default:
        return OID_ERROR;
    }
}

constexpr oid_callback_entry_t entries[] = {
    {OID_CONSUMABLE_MODEL_NAME, get},          {OID_CONSUMABLE_PERCENT_REMAINING, get},
    {OID_CONSUMABLE_TOTAL_PAGES_PRINTED, get}, {OID_CONSUMABLE_TOTAL_ACT_PRINTED, get},
    {OID_CONSUMABLE_PERCENT_AVERAGE, get},     {OID_CONSUMABLE_A4_COUNTER, get},
    {OID_CONSUMABLE_A5_COUNTER, get},          {OID_CONSUMABLE_B5_COUNTER, get},
};

}  // namespace

void consumable_oids_init()
{
    oid_register(entries);
}
