#include "common/settings/oid/oid_memory.h"

#include "common/devices/config/hwconfig.h"
#include "common/settings/oid/oid_names.h"

namespace {

constexpr std::uint32_t MiB = 1024 * 1024;

constexpr oid_callback_entry_t memory_oids[] = {
    {OID_MEMORY_TOTAL_SIZE_IN_MBYTES,
     [](oid_t, std::uint32_t, oid_reply &reply) { return reply.put(hwconfig_ddr_size() / MiB); }},
};

}  // namespace

void oid_memory_init()
{
    oid_register(memory_oids);
}
