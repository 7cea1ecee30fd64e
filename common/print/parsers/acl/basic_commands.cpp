#include "common/print/parsers/acl/basic_commands.h"

#include <string>

#include "common/base/bytes/byte_writer.h"
#include "common/base/memory/memory.h"
#include "common/base/version/version.h"
#include "common/pages/job/copier_state.h"
#include "common/pages/settings/page_counters.h"
#include "common/print/parsers/acl/burn_flash.h"
#include "common/print/parsers/acl/log.h"
#include "common/system/pipes/acl.h"
#include "common/system/pipes/connect_mgr.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t restore_delay_ticks = 10 * TX_TICKS_PER_SECOND;

std::uint32_t boot_word = 0;

// A response whose results end with the length of the data that follows it.
void send_with_data(IOReg *pipe, std::uint16_t code, byte_span results, byte_span data)
{
    auto length = static_cast<std::uint32_t>(data.size());
    auto *copy = static_cast<std::uint8_t *>(mem_malloc_for_dma(mem_system, length));
    if (!copy)
        return acl_send_status(pipe, code, false);
    std::ranges::copy(data, copy);

    std::uint8_t *block = acl_build_response(code);
    byte_writer fields{std::span{block, acl_block_size}.subspan(acl_results_offset)};
    fields.bytes(results);
    fields.be32(length);
    pipe->write(pipe, block, acl_block_size);
    pipe->write(pipe, copy, length);
}

int tell_build(IOReg *pipe, const std::uint8_t *, std::uintptr_t)
{
    std::uint8_t word[sizeof boot_word];
    byte_writer{word}.le32(boot_word);  // unlike the other numbers here
    std::string text = std::string{fw_version_string} + ' ' + fw_build_string;
    send_with_data(pipe, acl_build_information, word, as_byte_span(text));
    return 0;
}

int reset(IOReg *pipe, const std::uint8_t *, std::uintptr_t)
{
    acl_send_status(pipe, acl_reset, true);
    acl_request_restart();
    return 0;
}

int read_counters(IOReg *pipe, const std::uint8_t *, std::uintptr_t)
{
    std::uint8_t data[page_counter_count * sizeof(std::uint32_t)];
    byte_writer counters{data};
    for (std::uint8_t counter = 0; counter < page_counter_count; ++counter)
        counters.be32(page_counters_get(page_counter{counter}));
    send_with_data(pipe, acl_read_counters, {}, data);
    return 0;
}

int clear_counters(IOReg *pipe, const std::uint8_t *, std::uintptr_t)
{
    page_counters_clear();
    acl_send_status(pipe, acl_clear_counters, copyapp_clear_page_counts() == 0);
    return 0;
}

int download_firmware(IOReg *pipe, const std::uint8_t *, std::uintptr_t)
{
    burn_result result = aclburnflash_download([pipe](std::span<char> buffer) {
        return pipe->read(pipe, buffer.data(), static_cast<std::uint32_t>(buffer.size()),
                          pipe_read_within_timeout);
    });
    acl_send_status(pipe, acl_firmware_download, result == burn_result::ok);
    return result == burn_result::ok ? 0 : -1;
}

int restore_factory_settings(IOReg *pipe, const std::uint8_t *, std::uintptr_t)
{
    acl_send_status(pipe, acl_restore_factory_settings, true);
    plat_set_restore_pending(1);
    ACL_LOG(LOG_ERR, "ACL:device will reboot and restore factory setting...\n");
    tx_thread_sleep(restore_delay_ticks);
    acl_request_restart();
    return 0;
}

constexpr struct {
    acl_code code;
    acl_handler handler;
    acl_access access;
} commands[] = {
    {acl_build_information, tell_build, acl_harmless},
    {acl_reset, reset, acl_restricted},
    {acl_read_counters, read_counters, acl_harmless},
    {acl_clear_counters, clear_counters, acl_restricted},
    {acl_firmware_download, download_firmware, acl_restricted},
    {acl_restore_factory_settings, restore_factory_settings, acl_restricted},
};

}  // namespace

int acl_set_boot_word(std::uint32_t value)
{
    boot_word = value;
    return 0;
}

void acl_register_basic_commands()
{
    for (const auto &command : commands)
        acl_register_cmd(command.code, command.handler, 0, command.access);
}
