#include "common/scan/buffers/ddma_engine.h"

#include "common/base/debug/assert.h"
#include "common/devices/cpu/cpu_support.h"
#include "common/devices/registers/registers.h"
#include "kits/board/bus.h"

bool ddma_engine_is_enabled(std::uint32_t engine)
{
    return bus_read32(engine + ddma_cfg) >> ddma_cfg_enable_bit & 1;
}

bool ddma_engine_is_busy(std::uint32_t engine)
{
    return bus_read32(engine + ddma_status) & DDMA_STATUS_BUSY;
}

void ddma_engine_reset(std::uint32_t engine, ddma_engine_register reset, std::uint32_t usec)
{
    constexpr unsigned reset_bit = 0;
    register_set_bit(engine + reset, reset_bit, true);
    cpu_spin_delay_usec(usec);
    register_set_bit(engine + reset, reset_bit, false);
}

void ddma_engine_start_at(std::uint32_t engine, ddma_descriptor *desc)
{
    DBG_ASSERT_TEXT("DESCRIPTOR_OWNED_BY_BLOCK(desc)", desc->is_owned_by_block());
    DBG_ASSERT_TEXT("desc->src_addr", desc->src_addr != 0);
    ddma_descriptor_flush(desc);
    bus_write32(engine + ddma_desc_write, desc->dma_ptr_self);
}

void ddma_engine_start(std::uint32_t engine, const ddma_channel &dch)
{
    DBG_ASSERT_TEXT("dma_regs->cfg & DDMA_CFG_ENABLE", ddma_engine_is_enabled(engine));
    if (ddma_engine_is_busy(engine))
        return;
    DBG_ASSERT_TEXT("dch->num_running > 0", dch.num_running > 0);
    ddma_engine_start_at(engine, dch.head_desc);
}

void ddma_channel_retire(ddma_channel &dch, void (*done)(std::uint8_t channel))
{
    for (;;) {
        ddma_descriptor *curr = dch.head_desc;
        ddma_descriptor_invalidate(curr);
        if (curr->is_owned_by_block())
            return;
        if (!(curr->config_flags & DDMA_DESCRIPTOR_CONFIG_INT))
            ddma_descriptor_list_dump(dch.desc_list);
        DBG_ASSERT_TEXT("curr->config_flags & DDMA_DESCRIPTOR_CONFIG_INT",
                        curr->config_flags & DDMA_DESCRIPTOR_CONFIG_INT);
        done(dch.channel);

        safetylock_sole_guard guard{dch.lock};
        curr->src_addr = 0;
        curr->length = 0;
        curr->config_flags = (curr->config_flags & ~DDMA_DESCRIPTOR_CONFIG_FIRST) |
                             DDMA_DESCRIPTOR_CONFIG_OWNER_BLOCK;
        ddma_descriptor_flush(curr);
        dch.head_desc = curr->next();
        --dch.num_running;
        DBG_ASSERT_TEXT("dch->num_running >=0", dch.num_running >= 0);
    }
}

void ddma_channel_clear(ddma_channel &dch)
{
    ddma_descriptor *first = dch.desc_list.list;
    for (std::int32_t i = 0; i < dch.desc_list.num_descriptors; ++i)
        first[i].src_addr = 0;
    ddma_descriptor_list_init(dch.desc_list, dch.name, ddma_free_flags);
    first->config_flags |= DDMA_DESCRIPTOR_CONFIG_STOP;
    ddma_descriptor_flush(first);
    dch.head_desc = dch.tail_desc = first;
    dch.num_running = 0;
}
