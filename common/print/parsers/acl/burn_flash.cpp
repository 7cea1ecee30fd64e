// burn_flash.cpp: an image is a header of 64 bytes and a payload.
//
//   0-3 "BRFW"   4-7 length of the payload   8-31 version   32-63 SHA-256 of bytes 0-31 and payload
#include "common/print/parsers/acl/burn_flash.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <optional>
#include <string>

#include <openssl/evp.h>

#include "common/base/bytes/byte_reader.h"
#include "common/base/memory/memory.h"
#include "common/print/parsers/acl/log.h"
#include "common/settings/nvram/memory.h"
#include "common/settings/nvram/nvram.h"
#include "common/system/pipes/acl.h"
#include "common/system/power/pwr_mgr.h"
#include "kits/board/cpu.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::string_view magic = "BRFW";
constexpr std::size_t version_size = 24;
constexpr std::size_t digest_size = 32;
constexpr std::uint32_t header_size = 64;
constexpr std::size_t step_size = 4096;  // between two chances for other threads

using header_bytes = std::array<char, header_size>;

struct image_header {
    std::uint32_t payload_size;
    std::string version;
    std::string_view digest;
};

struct {
    tx_semaphore is_free;
    ACL_burn_flash_event_Subject_t subject;
    unsigned power_uid;
} burner;

Subject_t *subject()
{
    return subject_init_once(&burner.subject, BURNFLASH_EVENT_ID);
}

nv_partition_t spare_flash()
{
    nv_partition_t spare = nv_partition(NV_FIRMWARE);
    std::uint32_t half = spare.size / 2 / nv_longest_erase_size * nv_longest_erase_size;
    spare.start += spare.size - half;
    spare.size = half;
    return spare;
}

// --- receiving and checking

bool receive(const burn_source &source, std::span<char> buffer)
{
    while (!buffer.empty()) {
        int length = source(buffer);
        if (length <= 0)
            return false;
        buffer = buffer.subspan(static_cast<std::size_t>(length));
    }
    return true;
}

std::optional<image_header> read_header(const header_bytes &bytes)
{
    byte_reader in{as_byte_span({bytes.data(), bytes.size()})};
    bool has_magic = in.text(magic.size()) == magic;
    image_header header{};
    header.payload_size = in.be32();
    const std::string_view padded_version = in.text(version_size);
    header.version = padded_version.substr(0, padded_version.find('\0'));
    header.digest = in.text(digest_size);
    bool is_printable =
        std::ranges::all_of(header.version, [](char ch) { return ch >= ' ' && ch <= '~'; });
    if (!has_magic || header.payload_size == 0 || header.version.empty() || !is_printable)
        return std::nullopt;
    return header;
}

std::string digest_of(const header_bytes &header, std::string_view payload)
{
    std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> hash{EVP_MD_CTX_new(), EVP_MD_CTX_free};
    if (!hash || !EVP_DigestInit(hash.get(), EVP_sha256()))
        return {};
    EVP_DigestUpdate(hash.get(), header.data(), header_size - digest_size);
    for (std::size_t at = 0; at < payload.size(); at += step_size) {
        std::string_view step = payload.substr(at, step_size);
        EVP_DigestUpdate(hash.get(), step.data(), step.size());
        cpu_relax();
    }
    unsigned char digest[digest_size];
    EVP_DigestFinal(hash.get(), digest, nullptr);
    return std::string{as_text(digest)};
}

// --- writing

bool write_and_verify(nv_memory &flash, std::uint32_t address, std::span<const std::byte> data)
{
    // Whole cache lines, since the DMA may fill them.
    alignas(cpu_cache_line_size) std::byte stored[step_size];
    for (std::uint32_t at = 0; at < data.size(); at += step_size) {
        auto step = data.subspan(at, std::min(step_size, data.size() - at));
        if (!flash.write(address + at, step) ||
            !flash.read(address + at, std::span{stored}.first(step.size())) ||
            std::memcmp(stored, step.data(), step.size()) != 0)
            return false;
    }
    return true;
}

// The header goes last, so that after a power failure no half image looks like a whole one.
bool program(const header_bytes &header, std::span<const char> payload)
{
    nv_partition_t spare = spare_flash();
    auto blocks =
        static_cast<std::uint32_t>(header_size + payload.size() + nv_longest_erase_size - 1) /
        nv_longest_erase_size;
    aclburnflash_notify_observers(burn_erasing);
    if (!spare.memory->erase(spare.start, blocks * nv_longest_erase_size))
        return false;
    aclburnflash_notify_observers(burn_programming);
    bool is_written =
        write_and_verify(*spare.memory, spare.start + header_size, std::as_bytes(payload)) &&
        write_and_verify(*spare.memory, spare.start, std::as_bytes(std::span{header}));
    aclburnflash_notify_observers(burn_programmed);
    return is_written;
}

burn_result receive_and_program(const burn_source &source)
{
    header_bytes bytes;
    if (!receive(source, bytes))
        return burn_result::incomplete;
    std::optional<image_header> header = read_header(bytes);
    if (!header)
        return burn_result::not_an_image;
    if (std::uint64_t{header->payload_size} + header_size > spare_flash().size)
        return burn_result::too_large;
    mem_owner<char> payload{
        static_cast<char *>(mem_malloc_for_dma(mem_system, header->payload_size))};
    if (!payload)
        return burn_result::busy;
    if (!receive(source, {payload.get(), header->payload_size}))
        return burn_result::incomplete;
    if (digest_of(bytes, {payload.get(), header->payload_size}) != header->digest)
        return burn_result::damaged;

    aclburnflash_notify_observers(burn_beginning);
    if (!program(bytes, {payload.get(), header->payload_size}))
        return burn_result::flash_failed;
    ACL_LOG(LOG_ERR, "ACL: firmware %s is stored\n", header->version.c_str());
    nvram_backup_log_printf("firmware %s stored\n", header->version.c_str());
    return burn_result::ok;
}

burn_flash_state state_of_failure(burn_result result)
{
    switch (result) {
    case burn_result::incomplete:
    case burn_result::busy:
        return burn_download_failed;
    case burn_result::flash_failed:
        return burn_failed;
    default:
        return burn_invalid_image;
    }
}

}  // namespace

burn_result aclburnflash_download(const burn_source &source)
{
    if (tx_semaphore_get(burner.is_free, TX_NO_WAIT) != TX_SUCCESS)
        return burn_result::busy;
    pwr_active_guard awake{burner.power_uid};
    aclburnflash_notify_observers(burn_downloading);
    burn_result result = receive_and_program(source);
    if (result != burn_result::ok) {
        ACL_LOG(LOG_ERR, "ACL: firmware download failed in state %d\n", state_of_failure(result));
        aclburnflash_notify_observers(state_of_failure(result));
        tx_semaphore_put(burner.is_free);
        return result;
    }
    // `is_free` stays taken, so that no other image comes before the restart.
    aclburnflash_notify_observers(burn_succeeded);
    aclburnflash_notify_observers(burn_restarting);
    acl_request_restart();
    return result;
}

std::uint32_t aclburnflash_get_room()
{
    return spare_flash().size;
}

std::string aclburnflash_version_of(std::span<const char> image)
{
    header_bytes bytes{};
    std::ranges::copy(image.first(std::min(image.size(), bytes.size())), bytes.begin());
    std::optional<image_header> header = read_header(bytes);
    return header ? header->version : std::string{};
}

std::string aclburnflash_get_stored_version()
{
    nv_partition_t spare = spare_flash();
    alignas(cpu_cache_line_size) header_bytes bytes{};  // whole lines, since the DMA may fill them
    spare.memory->read(spare.start, std::as_writable_bytes(std::span{bytes}));
    return aclburnflash_version_of(bytes);
}

void aclburnflash_attach_observer(Observer_t *observer)
{
    subject_attach(subject(), observer);
}

burn_flash_state aclburnflash_get_state(const Subject_t *subject)
{
    VALIDATE_OBJECT_KEY(subject, Subject_t, subject_observer_oid_key, BURNFLASH_EVENT_ID);
    return static_cast<const ACL_burn_flash_event_Subject_t *>(subject)->state;
}

void aclburnflash_notify_observers(burn_flash_state state)
{
    burner.subject.state = state;
    subject_notify(subject());
}

void aclburnflash_init()
{
    tx_semaphore_create(burner.is_free, "ACL burn flash", 1);
    burner.power_uid = pwr_mgr_get_uid("burn flash");
}
