// jbig_hardware.cpp: the registers and the interrupt handlers of a JBIG block.
#include <cstddef>
#include <initializer_list>

#include "common/base/debug/assert.h"
#include "common/devices/interrupt/irq.h"
#include "common/devices/jbig/jbig_driver.h"
#include "kits/board/bus.h"

namespace {

// Offsets from a block's `base`.
enum core_register : std::uint32_t {
    core_config = 0x00,
    core_status = 0x04,
    core_xd = 0x08,
    core_yd = 0x0C,
    core_control = 0x10,
    core_l0 = 0x24,
};

// Seven bits of the configuration's low_bits reach the register; its top bit is masked off.
constexpr std::uint32_t config_low_bits = 0x7F;
constexpr std::uint32_t config_ctrl8 = 1u << 8;
constexpr std::uint32_t config_ctrl9 = 1u << 9;
constexpr std::uint32_t config_decode = 1u << 10;
constexpr std::uint32_t config_encode = 1u << 11;
constexpr std::uint32_t config_ctrl12 = 1u << 12;
constexpr std::uint32_t config_tpbon = 1u << 13;
constexpr std::uint32_t config_three_lines = 1u << 14;
constexpr std::uint32_t config_ctrl15 = 1u << 15;

constexpr std::uint32_t status_decoded = 1u << 3;
constexpr std::uint32_t status_encoded = 1u << 4;
constexpr std::uint32_t status_interrupt = 1u << 15;

constexpr std::uint32_t control_start = 1u << 0;
constexpr std::uint32_t control_reset = 1u << 15;

// Offsets from an engine's base. Both engines share the layout up to 0x28, but 0x30 is the reset
// of the input engine and the data valid register of the output engine, so a reset must use the
// name for its own direction.
enum dma_register : std::uint32_t {
    dma_config = 0x00,
    dma_status = 0x04,
    dma_line_bytes = 0x08,
    dma_int_enable = 0x0C,
    dma_int_status = 0x10,
    dma_int_acknowledge = 0x14,
    dma_first_descriptor = 0x1C,
    dma_current_descriptor = 0x20,
    dma_transfer_length = 0x24,
    dma_transfer_address = 0x28,
    idma_reset = 0x30,
    odma_data_valid = 0x30,
    odma_reset = 0x34,
};

// Bits of dma_config. The mode (bits 0, 1 and 8 to 10) is fixed for each direction. What the last
// two do isn't known.
constexpr std::uint32_t dma_mode = 0x703;
// The modes are 0x500 and 0x300. Written under the mask 0x703, each also clears bits 0 and 1 and
// whatever the other mode had set.
constexpr std::uint32_t idma_mode = 5u << 8;
constexpr std::uint32_t odma_mode = 3u << 8;
constexpr std::uint32_t dma_enable = 1u << 16;
constexpr std::uint32_t odma_cleared_at_stop = 1u << 18;
constexpr std::uint32_t idma_cleared_at_start = 1u << 24;

constexpr std::uint32_t dma_busy = 1u << 0;
constexpr std::uint32_t odma_idle = 1u << 4;
constexpr std::uint32_t dma_reset_bit = 1u << 0;

// Bits of the interrupt registers. Either bit of int_ended_short says that the output engine has
// left a buffer before it was full.
constexpr std::uint32_t int_not_owned = 1u << 0;
constexpr std::uint32_t int_done = 1u << 1;
constexpr std::uint32_t int_data_left = 1u << 2;
constexpr std::uint32_t int_ended_short = int_data_left | 1u << 7;
constexpr std::uint32_t int_stopped = 1u << 8;
// Covers bits 0 to 7, and so leaves out int_stopped at bit 8.
constexpr std::uint32_t int_of_transfers = 0xFF;
constexpr std::uint32_t int_all = 0x1FF;
constexpr std::uint32_t int_all_output = 0xFFF;  // the upper three are never enabled

constexpr unsigned most_polls = 1000;
constexpr unsigned most_ticks_for_stop = 2;

void set_bits(std::uint32_t address, std::uint32_t bits)
{
    bus_write_bits(address, bits, bits);
}

void clear_bits(std::uint32_t address, std::uint32_t bits)
{
    bus_write_bits(address, bits, 0);
}

// Leaves the bit clear, so the reset isn't held.
void pulse(std::uint32_t address, std::uint32_t bit)
{
    set_bits(address, bit);
    clear_bits(address, bit);
}

// Waits a short while for the bits of `mask` to read as `wanted`.
void poll(std::uint32_t address, std::uint32_t mask, std::uint32_t wanted)
{
    // The condition does all the work. After most_polls reads the loop gives up without telling
    // the caller, who goes on either way.
    for (unsigned i = 0; i < most_polls && (bus_read32(address) & mask) != wanted; ++i) {
    }
}

// Lets the engine become idle, resets it, and waits up to two ticks for its confirmation before it
// is disabled. It sleeps, so it must be called from a thread and not from an interrupt handler.
void reset_output_engine(jbig_handle_t &handle)
{
    std::uint32_t odma = handle.block->output_dma_base;
    // Cleared before the reset, so that the confirmation of an earlier stop can't be taken for
    // this one.
    handle.output_stopped = false;
    poll(odma + dma_status, odma_idle, odma_idle);
    pulse(odma + odma_reset, dma_reset_bit);
    for (unsigned i = 0; i < most_ticks_for_stop; ++i) {
        // Either sign is enough. With the interrupt masked, the cause stays in the register; if
        // isrJbigODMA() has run, it has acknowledged the cause there but left the flag.
        if ((bus_read32(odma + dma_int_status) & int_stopped) || handle.output_stopped)
            break;
        tx_thread_sleep(1);
    }
    clear_bits(odma + dma_config, dma_enable | odma_cleared_at_stop);
    bus_write32(odma + dma_int_acknowledge, int_of_transfers);
}

// Unlike the output engine, this one is waited for by its busy bit, and no confirmation of the
// reset is awaited.
void reset_input_engine(std::uint32_t idma)
{
    poll(idma + dma_status, dma_busy, 0);
    pulse(idma + idma_reset, dma_reset_bit);
    bus_write32(idma + dma_int_acknowledge, int_of_transfers);
    clear_bits(idma + dma_config, dma_enable);
}

void reset_core(const jbig_block_t &block)
{
    pulse(block.base + core_control, control_reset);
    clear_bits(block.base + core_control, control_start);
}

// Takes irq_enable or irq_disable, so that the core's interrupt and those of both engines are
// switched together.
void switch_interrupts(const jbig_block_t &block, int (*irq_switch)(unsigned))
{
    for (unsigned source : {block.interrupt, block.input_dma_interrupt, block.output_dma_interrupt})
        irq_switch(source);
}

// --- interrupt handlers. The argument is the block's number.

void isrJbigControl(std::uint32_t number)
{
    jbig_handle_t &handle = jbig_handle_of(number);
    const jbig_block_t &block = *handle.block;
    jbig_post_event(
        block, number == JBIG_DECODER_BLOCK ? jbig_event_decoder_core : jbig_event_codec_core, 0);

    std::uint32_t status = bus_read32(block.base + core_status);
    if (std::uint32_t errors = status & JBIG_STATUS_ERROR_MASK) {
        LOG_LINE(jbig_log_id, LOG_ERR,
                 "JBIG DECODE: isrJbigControl: decoder stopped with an error: 0x%x\n", errors);
        // Written only for a stop with errors; a stop without any leaves the earlier value.
        handle.errors = errors;
    }
    if (status & status_encoded)
        LOG_LINE(jbig_log_id, LOG_DEBUG, "  isrJbigControl: encoder completed successfully.\n");
    // Clears these three bits alone. The error bits stay in the register, where the thread reads
    // them later through jbig_take_core_status().
    clear_bits(block.base + core_status, status_interrupt | status_decoded | status_encoded);
}

void ISRJbigIDMA(std::uint32_t number)
{
    const jbig_block_t &block = *jbig_handle_of(number).block;
    std::uint32_t idma = block.input_dma_base;
    std::uint32_t causes = bus_read32(idma + dma_int_status);
    if (causes & int_not_owned)
        LOG_LINE(jbig_log_id, LOG_ERR, "JBIG DECODE: ISRJbigIDMA Ownership Error!\n");
    if (causes & int_done)
        jbig_post_event(block, jbig_event_input_done, bus_read32(idma + dma_current_descriptor));
    // Writes back just the causes read above, so that one arising meanwhile isn't acknowledged
    // unseen.
    bus_write32(idma + dma_int_acknowledge, causes);
}

void log_ownership_error(std::uint32_t odma, const jbig_descriptor_t &descriptor)
{
    LOG_LINE(jbig_log_id, LOG_ERR,
             "JBIG DECODE: Error!\n incorrect descriptor ownership!\n xfr_addr = %x\n"
             " xfr_length = %x\n status = %x\n desc_read = %x\n desc_ctrl = %x\n",
             bus_read32(odma + dma_transfer_address), bus_read32(odma + dma_transfer_length),
             bus_read32(odma + dma_status), bus_address(&descriptor), descriptor.control);
}

// Finds the descriptor by the engine's current address, corrects its length if the buffer ended
// short, and posts at most one event for it.
void isrJbigODMA(std::uint32_t number)
{
    jbig_handle_t &handle = jbig_handle_of(number);
    const jbig_block_t &block = *handle.block;
    std::uint32_t odma = block.output_dma_base;
    std::uint32_t causes = bus_read32(odma + dma_int_status);
    std::uint32_t current = bus_read32(odma + dma_current_descriptor);
    auto *descriptor = bus_pointer<jbig_descriptor_t>(current);

    if (causes & int_not_owned)
        log_ownership_error(odma, *descriptor);
    if (causes & int_stopped)
        handle.output_stopped = true;
    if ((causes & int_done) && (causes & int_data_left))
        LOG_LINE(jbig_log_id, LOG_DEBUG, "isrJbigODMA: data valid register = %x desc cfg = %x\n",
                 bus_read32(odma + odma_data_valid), descriptor->control);
    // Tested before int_done, since both can be set for one buffer: two events would make the
    // thread retire two descriptors.
    if (causes & int_ended_short) {
        // The register holds the bytes not transferred. A buffer of 800 bytes with 300 left gets a
        // length of 500, which output_done() adds up. This must happen before the event is posted.
        descriptor->length -= bus_read32(odma + dma_transfer_length);
        jbig_post_event(block, jbig_event_output_short, current);
    } else if (causes & int_done) {
        jbig_post_event(block, jbig_event_output_done, current);
    }
    bus_write32(odma + dma_int_acknowledge, causes);
}

}  // namespace

// Each handler receives the block's number and finds the handle through it, so one set of handlers
// serves all blocks.
void jbig_attach_interrupts(const jbig_block_t &block)
{
    irq_attach_handler(block.interrupt, irq_any_slot, isrJbigControl, block.number);
    irq_attach_handler(block.output_dma_interrupt, irq_any_slot, isrJbigODMA, block.number);
    irq_attach_handler(block.input_dma_interrupt, irq_any_slot, ISRJbigIDMA, block.number);
}

// Enables the causes inside both engines and acknowledges any that are left over. The interrupt
// lines themselves are switched elsewhere, by jbig_start_core() and jbig_block_reset().
void jbig_block_init(const jbig_block_t &block)
{
    LOG_LINE(jbig_log_id, LOG_DEBUG, "JBIG BLOCK INIT FROM POWER MANAGER!!!\n");
    bus_write32(block.input_dma_base + dma_int_enable, int_all);
    bus_write32(block.output_dma_base + dma_int_enable, int_all);
    bus_write32(block.input_dma_base + dma_int_acknowledge, int_all);
    bus_write32(block.output_dma_base + dma_int_acknowledge, int_all_output);
}

// The interrupts go first, so that no handler posts events while the engines are being stopped.
// The wait for the output engine may sleep, so only a thread may call this.
void jbig_block_reset(jbig_handle_t &handle)
{
    switch_interrupts(*handle.block, irq_disable);
    reset_output_engine(handle);
    reset_input_engine(handle.block->input_dma_base);
    reset_core(*handle.block);
}

// Copies the handle's configuration to the block. Settings changed later don't reach the registers
// until this runs again.
void jbig_program_registers(const jbig_handle_t &handle)
{
    const jbig_config_t &config = handle.config;
    const jbig_block_t &block = *handle.block;
    auto bit_if = [](bool wanted, std::uint32_t bits) { return wanted ? bits : 0; };
    // Writes the whole word, which also clears the decode and encode bits; jbig_start_core() must
    // therefore come later. low_bits count only together with ctrl15. For example, tpbon, ctrl15
    // and the three-line template, with low_bits at 0, give 0x2000 + 0x8000 + 0x4000 = 0xE000.
    bus_write32(block.base + core_config,
                bit_if(config.tpbon, config_tpbon) |
                    bit_if(config.ctrl15, config_ctrl15 | (config.low_bits & config_low_bits)) |
                    bit_if(config.three_line_template, config_three_lines) |
                    bit_if(config.ctrl12, config_ctrl12) | bit_if(config.ctrl9, config_ctrl9) |
                    bit_if(config.ctrl8, config_ctrl8));
    bus_write32(block.base + core_xd, config.xd);
    bus_write32(block.base + core_yd, config.yd);
    bus_write32(block.base + core_l0, config.l0);
    bus_write32(block.output_dma_base + dma_line_bytes, config.output_line_bytes);
}

void jbig_start_engine(const jbig_block_t &block, jbig_direction direction,
                       const jbig_descriptor_t &first)
{
    std::uint32_t engine = direction == jbig_input ? block.input_dma_base : block.output_dma_base;
    // The mask for the input engine includes idma_cleared_at_start but the value doesn't, so that
    // bit is cleared along with the old mode.
    if (direction == jbig_input)
        bus_write_bits(engine + dma_config, dma_mode | idma_cleared_at_start, idma_mode);
    else
        bus_write_bits(engine + dma_config, dma_mode, odma_mode);
    set_bits(engine + dma_config, dma_enable);
    // Written last, when the mode is set and the engine is enabled.
    bus_write32(engine + dma_first_descriptor, bus_address(&first));
}

void jbig_start_core(const jbig_handle_t &handle)
{
    const jbig_block_t &block = *handle.block;
    // Enabled before the core starts, so that even a stop right after the start reaches the
    // handler.
    switch_interrupts(block, irq_enable);
    // Both bits are in the mask, so choosing one direction clears the other.
    bus_write_bits(block.base + core_config, config_decode | config_encode,
                   handle.config.decode ? config_decode : config_encode);
    set_bits(block.base + core_control, control_start);
}

// Leaves the DMA engines and the interrupt lines as they are, unlike jbig_block_reset().
void jbigStop(jbig_handle_t &handle)
{
    jbig_trace trace;
    reset_core(*handle.block);
    bus_write32(handle.block->base + core_status, 0);
}

// The returned value still has the interrupt bit as it was read; the other bits are written back
// unchanged.
std::uint32_t jbig_take_core_status(const jbig_block_t &block)
{
    std::uint32_t status = bus_read32(block.base + core_status);
    bus_write32(block.base + core_status, status & ~status_interrupt);
    return status;
}

int jbigDisableWriteDMA(jbig_handle_t *handle)
{
    jbig_trace trace;
    DBG_ASSERT(handle != NULL);
    clear_bits(handle->block->output_dma_base + dma_config, dma_enable);
    return 0;
}

// Stores how many bytes of the output engine's current buffer are unfilled. Returns -1 for a null
// handle, and then leaves `remaining` unwritten.
int jbig_finish_output(jbig_handle_t *handle, std::uint32_t *remaining)
{
    if (!handle)
        return -1;
    jbigDisableWriteDMA(handle);
    std::uint32_t odma = handle->block->output_dma_base;
    // The count is still changing while a transfer runs, so it is read after the busy bit clears
    // or the polls run out.
    poll(odma + dma_status, dma_busy, 0);
    *remaining = bus_read32(odma + dma_transfer_length);
    return 0;
}
