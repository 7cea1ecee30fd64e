// pipp_channel.cpp: what input and output channels do alike.
#include "common/devices/pipp/pipp_driver.h"

void pipp_channel_add(pipp_channel_t &channel, pipp_buffer_part first, pipp_buffer_part second,
                      void *user_data, bool last_of_buffer)
{
    std::uint32_t start = bus_address(first.data);
    pipp_dma_desc_t desc{.config = last_of_buffer ? descriptor_interrupt : 0,
                         .length = first.bytes + second.bytes,
                         .data = start,
                         .first_start = start,
                         .first_end = start + first.bytes - 1};
    if (second.bytes != 0) {
        desc.second_start = bus_address(second.data);
        desc.second_end = desc.second_start + second.bytes - 1;
    }
    channel.descriptors.add(desc, user_data, last_of_buffer);
}

void pipp_channel_release(pipp_channel_t &channel)
{
    channel.descriptors.retire([&](const pipp_dma_desc_t &, void *user_data) {
        if (channel.callback)
            channel.callback(user_data);
    });
    // An engine that met a descriptor it doesn't own has left the rest of its chain.
    if (channel.descriptors.in_flight() && !udma_is_busy(channel.base) &&
        (bus_pointer<pipp_dma_desc_t>(channel.descriptors.first_in_use())->config &
         DESC_CTRL_OWNERSHIP))
        channel.descriptors.recall_chain();
}

void pipp_channel_close(pipp_channel_t &channel)
{
    channel.cookie = 0;
    bus_write32(channel.base + pipp_core_int_enable, 0);
    bus_write32(channel.base + UDMA_UIER, 0);
    udma_pulse_enable(channel.base + UDMA_UCR);
    channel.descriptors.close();
}

pipp_interrupt_causes pipp_channel_isr(const pipp_channel_t &channel, pipp_msg_type not_owned,
                                       pipp_msg_type done)
{
    std::uint32_t pending = bus_read32(channel.base + UDMA_UIPR);
    std::uint32_t core_pending = bus_read32(channel.base + pipp_core_int_pending);
    pipp_interrupt_causes causes{.not_owned = (pending & udma_int_not_owned) != 0,
                                 .desc = bus_read32(channel.base + UDMA_UDR)};
    if (const auto *desc = bus_pointer<pipp_dma_desc_t>(causes.desc)) {
        pipp_msg_t msg{.type = not_owned,
                       .desc = causes.desc,
                       .chan = channel.chan,
                       .released = !(desc->config & DESC_CTRL_OWNERSHIP)};
        if (causes.not_owned)
            pipp_post_event(&msg);
        if (pending & udma_int_done) {
            causes.chain_ended = (desc->config & descriptor_stop) || desc->next == 0;
            msg.type = done;
            pipp_post_event(&msg);
        }
    }
    bus_write32(channel.base + UDMA_UICR, pending);
    bus_write32(channel.base + pipp_core_int_clear, core_pending);
    return causes;
}
