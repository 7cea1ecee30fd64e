#include "common/devices/pipr/pipr_idma.h"

#include "common/base/shell/cmd.h"
#include "common/devices/pipr/pipr_driver.h"
#include "common/devices/pipr/stages.h"
#include "common/devices/registers/registers.h"
#include "common/devices/udma/descriptor_queue.h"

namespace {

enum core_register : std::uint32_t {
    ICR = udma_core_offset + 0x00,   // configuration
    ISR = udma_core_offset + 0x04,   // status
    IIER = udma_core_offset + 0x08,  // interrupt enable
    IIPR = udma_core_offset + 0x0C,  // interrupt pending
    IICR = udma_core_offset + 0x10,  // interrupt clear
    IIFR = udma_core_offset + 0x14,  // interrupt force
    ILWR = udma_core_offset + 0x18,  // line width in bytes
    ISRR = udma_core_offset + 0x1C,  // its purpose isn't known
};

constexpr register_place depth_field{0, 5};  // in ICR

struct input_link {
    static constexpr std::uint32_t start_of_image = 1u << 16;
    static constexpr std::uint32_t end_of_image = 1u << 17;
    static constexpr std::uint32_t ownership = DESC_CTRL_OWNERSHIP;

    std::uint32_t config, length, address, next;
};

}  // namespace

struct pipr_idma_handle_t {
    std::uint32_t chan = 0;
    std::uint32_t base = 0;
    bool open = false;
    bool running = false;  // an image was started and hasn't ended
    pipr_idma_callback_t callback = nullptr;
    descriptor_queue<input_link> descriptors;
    pipr_idma_cfg_t stored_cfg;  // nothing reads it
    udma_params_t params{};
};

namespace {

tx_semaphore opening;
pipr_idma_handle_t channels[NUM_PIPR_IDMA_CHANNELS];

bool is_open(const pipr_idma_handle_t *handle)
{
    return handle && handle->open;
}

std::uint32_t depth_code(std::uint8_t bpp)
{
    pipr_bpp_code(bpp);  // asserts that there is such a depth
    return bpp - 1u;
}

void retire(pipr_idma_handle_t &handle)
{
    handle.descriptors.retire([&](const input_link &link, void *record) {
        if (link.config & input_link::end_of_image)
            handle.running = false;
        if (handle.callback)
            handle.callback(static_cast<dma_config_data_t *>(record), &handle);
    });
}

}  // namespace

void pipr_idma_set_config(const pipr_idma_cfg_t *cfg)
{
    std::uint32_t base = pipr_idma_bases[cfg->chan];
    register_write(
        base + ICR,
        {depth_field(depth_code(cfg->bpp)), {6, 1, cfg->icr_bit6}, {7, 2, cfg->icr_bits7_8}});
    bus_write32(base + UDMA_UCR, udma_pack_config(cfg->udma));
}

int pipr_idma_open(pipr_idma_handle_t **handle, std::uint32_t chan)
{
    DBG_ASSERT_TEXT("(chan >= 0) && (chan < NUM_PIPR_IDMA_CHANNELS)",
                    chan < NUM_PIPR_IDMA_CHANNELS);
    semaphore_guard guard{opening};
    pipr_idma_handle_t &channel = channels[chan];
    if (channel.open)
        return -1;
    channel.open = true;
    channel.running = false;
    channel.callback = nullptr;
    channel.descriptors.open("raster idma driver mutex");
    bus_write32(channel.base + UDMA_UIER, udma_int_all);
    bus_write32(channel.base + IIER, 0);
    *handle = &channel;
    return pipr_idma_soft_reset_idma(&channel);
}

int pipr_idma_close(pipr_idma_handle_t *handle)
{
    if (pipr_idma_soft_reset_idma(handle) != 0)
        return -1;
    bus_write32(handle->base + IIER, 0);
    bus_write32(handle->base + UDMA_UIER, 0);
    handle->descriptors.close();
    handle->open = false;
    return 0;
}

int pipr_idma_register_notifcation_callback(pipr_idma_handle_t *handle,
                                            pipr_idma_callback_t callback)
{
    if (!is_open(handle))
        return -1;
    handle->callback = callback;
    return 0;
}

int pipr_idma_set_line_width_in_bytes(pipr_idma_handle_t *handle, std::uint32_t bytes)
{
    if (!is_open(handle))
        return -1;
    bus_write32(handle->base + ILWR, bytes);
    return 0;
}

int pipr_idma_add_input_buffer(pipr_idma_handle_t *handle, void *buffer, std::uint32_t size,
                               bool soi, bool eoi, dma_config_data_t *record)
{
    DBG_ASSERT(is_open(handle));
    input_link link{.length = size, .address = bus_address(buffer)};
    PIPR_MEMLOG("IDMA PIPR: %s SOI %d, EOI %d, xfer size %d, data buf 0x%x \n", __func__, soi, eoi,
                size, link.address);
    if (soi) {
        link.config |= input_link::start_of_image;
        PIPR_MEMLOG("PIPR IDMA: *** SOI configured ***\n");
    }
    if (eoi) {
        link.config |= input_link::end_of_image;
        PIPR_MEMLOG("PIPR IDMA: *** EOI configured ***\n");
    }
    if (record)
        *record = {.buffer = buffer, .size = size};
    handle->descriptors.add(link, record, true);  // the descriptor holds the whole buffer
    return handle->running ? pipr_idma_start_xfer(handle) : 0;
}

int pipr_idma_start_xfer(pipr_idma_handle_t *handle)
{
    PIPR_MEMLOG("%s ENTRY\n", __func__);
    if (!is_open(handle)) {
        PIPR_MEMLOG("%x NULL handle! EXIT\n", bus_address(handle));
        return -1;
    }
    if (const input_link *chain = handle->descriptors.take_chain()) {
        handle->running = true;
        bus_write32(handle->base + UDMA_UDR, bus_address(chain));
    }
    return 0;
}

int pipr_idma_query_is_dma_in_progress(pipr_idma_handle_t *handle, bool *running)
{
    if (!is_open(handle))
        return -1;
    *running = handle->running;
    return 0;
}

int pipr_idma_soft_reset_idma(pipr_idma_handle_t *handle)
{
    if (!is_open(handle))
        return -1;
    udma_pulse_enable(handle->base + UDMA_UCR);
    return 0;
}

int pipr_idma_output_width_in_bpp(pipr_idma_handle_t *handle, std::uint8_t bpp)
{
    if (!is_open(handle))
        return -1;
    pipr_bpp_code(bpp);  // asserts that there is such a depth
    handle->stored_cfg.bpp = bpp;
    return 0;
}

int pipr_idma_set_icr_field(pipr_idma_handle_t *handle, std::uint8_t value)
{
    DBG_ASSERT_VALUE(value <= 2, value);
    if (!is_open(handle))
        return -1;
    handle->stored_cfg.icr_bits7_8 = value;
    return 0;
}

int pipr_idma_set_burst_width_in_bytes(pipr_idma_handle_t *handle, std::uint32_t bytes)
{
    DBG_ASSERT_VALUE(bytes == 16 || bytes == 32 || bytes == 64, bytes);
    if (!is_open(handle))
        return -1;
    handle->stored_cfg.udma.beat_code = udma_beat_code(bytes * 8 / handle->params.bus_width);
    return 0;
}

void pipr_idma_isr(std::uint32_t chan)
{
    std::uint32_t base = channels[chan].base;
    std::uint32_t pending = bus_read32(base + UDMA_UIPR);
    std::uint32_t core_pending = bus_read32(base + IIPR);
    pipr_event_t event{.descriptor = bus_read32(base + UDMA_UDR), .chan = chan};
    if (pending & udma_int_not_owned) {
        event.type = pipr_event_input_not_owned;
        pipr_post_event(&event);
        PIPR_MEMLOG("IDMA PIPR: ownership error!!!!\n");
    }
    if (pending & udma_int_done) {
        event.type = pipr_event_input_done;
        pipr_post_event(&event);
    }
    bus_write32(base + UDMA_UICR, pending);
    bus_write32(base + IICR, core_pending);
}

void pipr_idma_desc_complete(std::uint32_t chan)
{
    pipr_idma_handle_t &handle = channels[chan];
    if (!handle.open)
        return;
    retire(handle);
    if (handle.running)
        pipr_idma_start_xfer(&handle);
}

void pipr_idma_handle_ownership_error(std::uint32_t chan)
{
    pipr_idma_handle_t &handle = channels[chan];
    if (!handle.open)
        return;
    retire(handle);
    if (!udma_is_busy(handle.base))
        handle.descriptors.recall_chain();
    pipr_idma_start_xfer(&handle);
}

void pipr_idma_dump_regs()
{
    for (const pipr_idma_handle_t &channel : channels) {
        cmd_printf("\nIDMA Channel %ld:\n", channel.chan);
        register_dump(channel.base, {{ICR, "IDMA ICR  0x%lx\n"},
                                     {IICR, "IDMA IICR 0x%lx\n"},
                                     {IIER, "IDMA IIER 0x%lx\n"},
                                     {IIFR, "IDMA IIFR 0x%lx\n"},
                                     {IIPR, "IDMA IIPR 0x%lx\n"},
                                     {ILWR, "IDMA ILWR 0x%lx\n"},
                                     {ISR, "IDMA ISR  0x%lx\n"},
                                     {ISRR, "IDMA ISRR 0x%lx\n"},
                                     {UDMA_UBAR, "UDMA UBAR 0x%lx\n"},
                                     {UDMA_UBLR, "UDMA UBLR 0x%lx\n"},
                                     {UDMA_UCR, "UDMA UCR  0x%lx\n"},
                                     {UDMA_UDR, "UDMA UDR  0x%lx\n"},
                                     {UDMA_UICR, "UDMA UICR 0x%lx\n"},
                                     {UDMA_UIER, "UDMA UIER 0x%lx\n"},
                                     {UDMA_UIFR, "UDMA UIFR 0x%lx\n"},
                                     {UDMA_UIPR, "UDMA UIPR 0x%lx\n"},
                                     {UDMA_UPR, "UDMA UPR  0x%lx\n"},
                                     {UDMA_USR, "UDMA USR  0x%lx\n"}});
    }
}

void pipr_idma_init()
{
    if (!opening.name)
        tx_semaphore_create(opening, "IDMA_PIPR", 1);
    for (std::uint8_t chan = 0; chan < NUM_PIPR_IDMA_CHANNELS; ++chan) {
        pipr_idma_handle_t &channel = channels[chan];
        channel.chan = chan;
        channel.base = pipr_idma_bases[chan];
        channel.stored_cfg = {.chan = chan};
        udma_decode_config(channel.base, &channel.params);
    }
}
