#include "common/system/uuid/uuid.h"

#include <algorithm>
#include <array>
#include <cstring>

#include <openssl/sha.h>

#include "common/base/debug/dbg.h"
#include "common/system/platform/phys_addr.h"
#include "common/system/platform/platform.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::size_t serial_size = 10;
constexpr std::uint8_t address_size = 6;

using uuid = std::array<std::uint8_t, 16>;

uuid hash(const uuid &input)
{
    std::uint8_t digest[SHA256_DIGEST_LENGTH];
    SHA256(input.data(), input.size(), digest);
    uuid result;
    std::copy_n(digest, result.size(), result.begin());
    return result;
}

// From the end of the serial number, filled up with "0", and the network address.
uuid device_uuid()
{
    uuid input;
    input.fill('0');
    const char *serial = "";
    plat_get_formatter_serial_number(&serial);
    std::size_t length = std::strlen(serial);
    std::size_t kept = std::min(length, serial_size);
    std::copy_n(serial + length - kept, kept, input.begin());
    net_iface_get_phys_addr(&input[serial_size], address_size);
    return hash(input);
}

// From the network address, the number of starts and the time since the last one.
uuid unique_uuid()
{
    uuid input{};
    net_iface_get_phys_addr(input.data(), address_size);
    std::uint32_t starts = 0;
    plat_get_boot_count(&starts);
    const std::uint32_t counts[] = {starts, tx_time_get()};
    std::memcpy(&input[address_size], counts, sizeof(counts));
    return hash(input);
}

int store(const uuid &uuid, std::uint8_t *output, std::uint32_t *length)
{
    if (!output || !length || *length == 0)
        return -1;
    *length = std::min<std::uint32_t>(*length, uuid.size());
    std::copy_n(uuid.begin(), *length, output);
    return 0;
}

int store_text(const uuid &uuid, char *output, std::uint32_t size)
{
    if (!output || size == 0)
        return -1;
    char text[uuid_text_size];
    char *end = text;
    for (std::size_t i = 0; i < uuid.size(); ++i)
        end += dbg_sprintf(end, i == 4 || i == 6 || i == 8 || i == 10 ? "-%02x" : "%02x", uuid[i]);
    std::copy_n(text, std::min(size, uuid_text_size), output);
    return 0;
}

}  // namespace

int uuid_generate(std::uint8_t *output, std::uint32_t *length)
{
    return store(device_uuid(), output, length);
}

int uuid_generate_unique(std::uint8_t *output, std::uint32_t *length)
{
    return store(unique_uuid(), output, length);
}

int uuid_to_string(char *output, std::uint32_t size)
{
    return store_text(device_uuid(), output, size);
}

int uuid_unique_to_string(char *output, std::uint32_t size)
{
    return store_text(unique_uuid(), output, size);
}
