// block_configs.cpp: the blocks of the chip that need no more than a record.
#include <iterator>

#include "common/base/debug/assert.h"
#include "common/devices/config/cdma_config.h"
#include "common/devices/config/efuse_config.h"
#include "common/devices/config/hand_out.h"
#include "common/devices/config/i2c_config.h"
#include "common/devices/config/jbig_config.h"
#include "common/devices/config/spi_config.h"
#include "common/devices/config/storage_config.h"
#include "common/devices/config/usb_config.h"
#include "common/devices/config/video_config.h"

namespace {

constexpr unsigned NUMBER_OF_BANKS = 5;  // of fuses

void assert_only_usb_device(unsigned controller, unsigned port)
{
    DBG_ASSERT_TEXT("0", controller == 0 && port == 0);
}

}  // namespace

int cdma_config(const cdma_block_t **config)
{
    static constexpr int interrupts[] = {9, -1, -1, -1, -1, -1, -1, -1};
    static constexpr cdma_block_t block = {.number_of_channels = std::size(interrupts),
                                           .base = 0xF9220000,
                                           .channel_stride = 0x1000,
                                           .channel_interrupts = interrupts};
    return hand_out(&block, config);
}

int i2c_config(const i2c_block_t **config)
{
    static constexpr i2c_block_t block = {.base = 0xF80A0000, .interrupt = 36};
    return hand_out(&block, config);
}

int dw_apb_ssi_v3_10a_config(const spi_platform_config_t **config)
{
    static constexpr spi_device_info_t devices[] = {{
        .block = 0,
        .slave = 0,
        .interrupt = 1,
        .fifo_depth = 8,
        .base = 0xF8071000,
        .chip_select = nullptr,
        .receive_dma_id = 6,
        .transmit_dma_id = 7,
        .test_only = false,
    }};
    static constexpr std::uint32_t devices_per_block[] = {1};
    static constexpr spi_platform_config_t platform = {
        std::size(devices), devices, std::size(devices_per_block), devices_per_block};
    return hand_out(&platform, config);
}

unsigned efuse_bank_count()
{
    return NUMBER_OF_BANKS;
}

int efuse_config(unsigned bank_num, const efuse_bank_t **config)
{
    static constexpr efuse_bank_t banks[NUMBER_OF_BANKS] = {
        {.base = 0xFD0D0080, .bank = 0, .index = 0}, {.base = 0xFD0D00C0, .bank = 1, .index = 1},
        {.base = 0xFD0D0100, .bank = 2, .index = 2}, {.base = 0xFD0D0140, .bank = 3, .index = 3},
        {.base = 0xFD0D0180, .bank = 4, .index = 4},
    };
    DBG_ASSERT(bank_num < NUMBER_OF_BANKS);
    return hand_out(&banks[bank_num], config);
}

int jbig_config(const jbig_block_t **config)
{
    static constexpr jbig_block_t blocks[NUM_JBIG_BLOCKS] = {
        {.number = 0,
         .base = 0xF9200000,
         .input_dma_base = 0xF9201000,
         .output_dma_base = 0xF9202000,
         .interrupt = 40,
         .input_dma_interrupt = 41,
         .output_dma_interrupt = 42},
        {.number = 1,
         .base = 0xF9203000,
         .input_dma_base = 0xF9204000,
         .output_dma_base = 0xF9205000,
         .interrupt = 43,
         .input_dma_interrupt = 44,
         .output_dma_interrupt = 45},
    };
    return hand_out(blocks, config);
}

int video_hw_config(const video_hw_config_t **config)
{
    static constexpr video_hw_config_t video = {
        .num_video_channels = 2,
        .channel_bases = {0xF9253000, 0xF9254000},
        .channel_interrupts = {12, 13},
        .laser_base = 0xF9251000,
        .laser_interrupt = 39,
    };
    return hand_out(&video, config);
}

unsigned asic_usb_irq(unsigned controller, unsigned port)
{
    assert_only_usb_device(controller, port);
    return 4;
}

std::uint32_t asic_usb_base(unsigned controller, unsigned port)
{
    assert_only_usb_device(controller, port);
    return 0xFC008000;
}

std::uint32_t asic_usb_op_base(unsigned controller, unsigned port)
{
    assert_only_usb_device(controller, port);
    return 0xFC008100;
}

const char *memdev_name(unsigned index)
{
    static constexpr const char *names[] = {
        "MEM_I2C",  "MEM_RTC",  "MEM_SPI0",  "MEM_SPI1",  "MEM_SPI2",
        "MEM_SPI3", "MEM_SPI4", "MEM_NAND0", "MEM_NAND1", "MEM_DEVICE_NOT_FOUND"};
    return index < std::size(names) ? names[index] : names[std::size(names) - 1];
}
