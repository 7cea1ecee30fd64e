// usb_tests.cpp: two commands that try a port with a large transfer and its checksum.
#include "common/base/bytes/byte_writer.h"
#include "common/base/digest/checksum.h"
#include "common/base/memory/memory.h"
#include "common/base/memory/mlimiter.h"
#include "common/devices/usb/usb_device.h"
#include "common/devices/usb/usb_log.h"
#include "common/system/pipes/acl.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

constexpr std::uint32_t longest_transfer = 64 * MiB;
constexpr std::uint32_t checksum_of_nothing = 0xFFFFFFFF;  // real ones have 16 bits

unsigned out_tests, in_tests;

byte_reader parameters_of(const std::uint8_t *block)
{
    return byte_reader{std::span{block, acl_block_size}.subspan(acl_parameters_offset)};
}

mem_owner<std::uint8_t> allocate(std::uint32_t size)
{
    bool is_possible = size > 0 && size <= longest_transfer;
    return mem_owner<std::uint8_t>{
        static_cast<std::uint8_t *>(is_possible ? mem_malloc_for_dma(mem_system, size) : nullptr)};
}

int ACL_test_OUT(IOReg *pipe, const std::uint8_t *block, std::uintptr_t)
{
    byte_reader parameters = parameters_of(block);
    std::uint32_t size = parameters.be32(), sent_checksum = parameters.be32();
    USB_LOG(LOG_DEBUG, "USB_acl: ACL_test_OUT %d: %u\n", out_tests, size);
    ++out_tests;
    mem_owner<std::uint8_t> data = allocate(size);
    std::uint32_t got = data ? std::max(pipe->read(pipe, data.get(), size, pipe_read_all), 0) : 0;
    if (got != size) {
        USB_LOG(LOG_ERR, "USB_acl: ACL_test_OUT: expected: %u bytes, got %u bytes, abort\n", size,
                got);
        acl_send_status(pipe, acl_test_out, false);
        return -1;
    }
    std::uint32_t checksum = inet_checksum(data.get(), size);
    if (checksum != sent_checksum)
        USB_LOG(LOG_ERR,
                "USB_acl: ACL - ACL_test_OUT: Bad checksum. Sent: 0x%x, calculated: 0x%x\n",
                sent_checksum, checksum);
    acl_send_status(pipe, acl_test_out, checksum == sent_checksum);
    return 0;
}

// The data are the numbers from 0 on, as 32-bit words.
int ACL_test_IN(IOReg *pipe, const std::uint8_t *block, std::uintptr_t)
{
    std::uint32_t size = parameters_of(block).be32();
    mem_owner<std::uint8_t> data = allocate(size);
    if (!data && size > 0) {
        USB_LOG(LOG_ERR, "USB_acl: ACL - ACL_test_IN: Failed to allocate %d bytes.\n", size);
        acl_send_status(pipe, acl_test_in, false);
        return 0;
    }
    byte_writer pattern{{data.get(), size}};
    for (std::uint32_t word = 0; pattern.left() >= sizeof word; ++word)
        pattern.be32(word);
    pattern.fill(pattern.left());

    std::uint8_t *response = acl_build_response(acl_test_in);
    byte_writer results{std::span{response, acl_block_size}.subspan(acl_results_offset)};
    results.be32(size);
    results.be32(size == 0 ? checksum_of_nothing : inet_checksum(data.get(), size));
    pipe->write(pipe, response, acl_block_size);
    if (data) {
        int sent = pipe->write(pipe, data.release(), size);
        USB_LOG(LOG_DEBUG, "USB_acl: ACL_test_IN %d: Sent %d\n", in_tests, sent);
        ++in_tests;
    }
    return 0;
}

}  // namespace

void usb_register_acl_commands()
{
    acl_register_cmd(acl_test_out, ACL_test_OUT, 0);
    acl_register_cmd(acl_test_in, ACL_test_IN, 0);
}
