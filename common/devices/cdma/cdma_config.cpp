// cdma_config.cpp: how a channel is set up for the two ends of its transfers.
#include "common/base/debug/assert.h"
#include "common/devices/cdma/cdma_channels.h"
#include "common/devices/config/hwconfig.h"

namespace {

constexpr std::uint32_t cfg_fixed_value = 1u << 1;
constexpr unsigned cfg_source_endian_shift = 2;
constexpr unsigned cfg_destination_endian_shift = 3;
constexpr unsigned cfg_source_id_shift = 4;
constexpr std::uint32_t cfg_id = 0x3F;  // before the shift

constexpr unsigned timer_timebase_shift = 12;
constexpr std::uint32_t timer_timebase = 7u << timer_timebase_shift;

// The enumerators already have the values of the register field, so the work here is to refuse a
// number that no enumerator has.
std::uint32_t cdma_get_device_flow_control(std::uint8_t flow)
{
    DBG_ASSERT_TEXT("cdma_get_device_flow_control: unsupported flow control",
                    flow <= cdma_peripheral_to_peripheral);
    return flow;
}

// Also takes codes that cdma_endian_t doesn't name: 4 and 5 mean the same as 0 and 1, while 2 and 3
// would change the bit beside the field.
std::uint32_t cdma_get_device_endian(std::uint8_t endian)
{
    static constexpr std::uint8_t codes[] = {0, 1, 2, 3, 0, 1};
    DBG_ASSERT_TEXT("cdma_get_device_endian: unsupported endian", endian < sizeof codes);
    return codes[endian];
}

// The code is the exponent of the width: 0, 1 and 2 stand for 1, 2 and 4 bytes.
std::uint32_t cdma_get_device_xfer_width(std::uint8_t width)
{
    DBG_ASSERT_TEXT("cdma_get_device_xfer_width: unsupported transfer width",
                    width <= cdma_4_bytes);
    return width;
}

// The register counts without a gap: 0, 2 and 3 become 0, 1 and 2. A 1 is refused, as it would
// otherwise come out like the short burst.
std::uint32_t cdma_get_device_burst_size(std::uint8_t burst)
{
    DBG_ASSERT_TEXT("cdma_get_device_burst_size: unsupported burst size",
                    burst == cdma_short_burst || burst == cdma_medium_burst ||
                        burst == cdma_long_burst);
    return burst == cdma_short_burst ? 0 : burst - 1;
}

std::uint32_t cdma_get_device_timebase(std::uint8_t timebase)
{
    DBG_ASSERT_TEXT("cdma_get_device_timebase: unsupported timebase", timebase <= 5);
    return timebase;
}

// Together with writes_peripheral() this decides which widths and request numbers of the
// configuration count. A side that is memory has its own ignored.
bool reads_peripheral(const cdma_config_t &config)
{
    return config.flow_control == cdma_peripheral_to_memory ||
           config.flow_control == cdma_peripheral_to_peripheral;
}

bool writes_peripheral(const cdma_config_t &config)
{
    return config.flow_control == cdma_memory_to_peripheral ||
           config.flow_control == cdma_peripheral_to_peripheral;
}

// Builds the settings without a byte count, so bits 16 to 31 are 0. A copy of memory with long
// bursts and both increments gives 0x3A22: 2 for each burst, 2 for each width, and bits 12 and 13.
std::uint32_t control_word(const cdma_config_t &config)
{
    DBG_ASSERT_TEXT("CdmaSetConfig: unsupported source address increment",
                    config.source_increment <= 1);
    DBG_ASSERT_TEXT("CdmaSetConfig: unsupported destination address increment",
                    config.destination_increment <= 1);
    cdma_width_t source_width = reads_peripheral(config) ? config.source_width : memory_width;
    cdma_width_t destination_width =
        writes_peripheral(config) ? config.destination_width : memory_width;
    return cdma_get_device_burst_size(config.source_burst) |
           cdma_get_device_burst_size(config.destination_burst) << ctrl_destination_burst_shift |
           cdma_get_device_xfer_width(source_width) << ctrl_source_width_shift |
           cdma_get_device_xfer_width(destination_width) << ctrl_destination_width_shift |
           (config.source_increment ? ctrl_source_increment : 0) |
           (config.destination_increment ? ctrl_destination_increment : 0);
}

// `mask` is the field before the shift. `value` isn't cut to it, so the caller must pass one that
// fits, or the neighbouring bits change too.
void set_field(std::uint32_t &word, std::uint32_t mask, unsigned shift, std::uint32_t value)
{
    word = (word & ~(mask << shift)) | value << shift;
}

// Starts from the register's present value, so bits without a setting here survive. The request
// number of a side that is memory also stays as it was.
std::uint32_t config_word(std::uint32_t word, const cdma_config_t &config)
{
    // The shift is 0 because cfg_fixed_value is already in its place within the word.
    set_field(word, cfg_fixed_value, 0, config.fixed_value_option ? cfg_fixed_value : 0);
    if (reads_peripheral(config))
        set_field(word, cfg_id, cfg_source_id_shift, config.source_peripheral & cfg_id);
    if (writes_peripheral(config))
        set_field(word, cfg_id, cfg_destination_id_shift, config.destination_peripheral & cfg_id);
    set_field(word, cfg_flow, cfg_flow_shift, cdma_get_device_flow_control(config.flow_control));
    set_field(word, 1, cfg_source_endian_shift, cdma_get_device_endian(config.source_endian));
    set_field(word, 1, cfg_destination_endian_shift,
              cdma_get_device_endian(config.destination_endian));
    return word;
}

}  // namespace

int CdmaSetConfig(cdma_handle_t handle, const cdma_config_t *config)
{
    unsigned channel = cdma_channel_of(handle);
    // Holding the busy lock keeps a transfer from starting while the registers are only partly
    // written. It also makes the call fail while one is running.
    if (!cdma_take(channel))
        return -1;
    cdma_clear_status(channel);
    cdma_write(channel, ChCtrl, control_word(*config));
    // The value is written even when it isn't used; the bit in ChCfg decides about that.
    cdma_write(channel, ChFixedValue, config->fixed_value);
    cdma_write(channel, ChCfg, config_word(cdma_read(channel, ChCfg), *config));
    // Only the three bits of the timebase change. A timebase of 3, for counts of 1000 us, is
    // written as 0x3000.
    cdma_write_bits(channel, ChTimer, timer_timebase,
                    cdma_get_device_timebase(config->timebase) << timer_timebase_shift);
    // The copy is stored before the lock is given back, so whoever takes the channel next finds
    // record and registers in agreement.
    cdma_channel[channel].config = *config;
    cdma_release(channel);
    return OK;
}

// Answers from the stored copy and not from the registers, and takes no lock, so it also works
// during a transfer.
int CdmaGetConfig(cdma_handle_t handle, cdma_config_t *config)
{
    *config = cdma_channel[cdma_channel_of(handle)].config;
    return OK;
}
