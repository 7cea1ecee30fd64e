// eth_mac_filter.cpp: the address filter. Slot 0 holds the own address and is always on. 31 more
// slots hold others; multicast groups beyond these share a hash table of 64 bits.
#include <zlib.h>

#include "common/devices/ethernet/eth_mac_context.h"

namespace {

eth_mac_context &mac = g_eth_mac_ctxt;

constexpr unsigned slot_count = 32;
constexpr unsigned slots_in_a_bank = 16;
constexpr std::uint32_t slot_enabled = 1u << 31;
constexpr std::uint32_t slot_address_bits = 0xFFFF;
constexpr std::uint32_t slot_ignored_bytes = 0x3F;
constexpr unsigned slot_ignored_bytes_shift = 24;

// The source filter is inverted and empty, so all pass it.
constexpr std::uint32_t filter_mode =
    gmac_hash_or_slot | gmac_multicast_by_hash | gmac_filter_sources | gmac_invert_source_filter;

std::uint32_t high_register(unsigned slot)
{
    return (slot < slots_in_a_bank ? gmac_address0 : gmac_address16) + 8 * (slot % slots_in_a_bank);
}

std::uint32_t low_register(unsigned slot)
{
    return high_register(slot) + 4;
}

struct address_words {
    std::uint32_t low, high;
};

address_words words_of(const eth_address &address)
{
    byte_reader in{address};
    return {in.le32(), in.le16()};
}

// The low word comes last: the MAC may take a new address over only when that is written. To free a
// slot, it is enough to clear the enable bit in the high word.
void write_slot(unsigned slot, const eth_address &address, std::uint32_t control)
{
    auto [low, high] = words_of(address);
    gmac_write(high_register(slot), control | high);
    gmac_write(low_register(slot), low);
}

// The low six bits of the address's CRC, in reverse.
unsigned hash_of(const eth_address &address)
{
    auto crc = crc32(0, address.data(), ETH_ADDRESS_SIZE);
    unsigned hash = 0;
    for (unsigned bit = 0; bit < 6; ++bit)
        hash = hash << 1 | (crc >> bit & 1);
    return hash;
}

void clear_hash()
{
    gmac_write(gmac_hash_high, 0);
    gmac_write(gmac_hash_low, 0);
}

}  // namespace

void eth_mac_filter_init()
{
    write_slot(0, mac.phys_addr, 0);
    gmac_set_bits(gmac_frame_filter, filter_mode);
    clear_hash();
}

int eth_mac_add_filter_addr(const eth_address &address, std::uint8_t ignored_bytes, bool permanent)
{
    if (!mac.inited)
        return ETH_MAC_NOT_READY;
    mutex_guard guard{mac.lock};
    for (unsigned slot = 1; slot < slot_count; ++slot) {
        if (gmac_read(high_register(slot)) & slot_enabled)
            continue;
        if (permanent)
            mac.permanent_slots |= 1u << slot;
        write_slot(slot, address,
                   slot_enabled | (ignored_bytes & slot_ignored_bytes) << slot_ignored_bytes_shift);
        return ETH_MAC_OK;
    }
    return ETH_MAC_NO_FILTER_SLOT;
}

int eth_mac_remove_filter_addr(const eth_address &address)
{
    if (!mac.inited)
        return ETH_MAC_NOT_READY;
    mutex_guard guard{mac.lock};
    auto [low, high] = words_of(address);
    for (unsigned slot = 1; slot < slot_count; ++slot) {
        std::uint32_t stored = gmac_read(high_register(slot)) & (slot_enabled | slot_address_bits);
        if (stored == (slot_enabled | high) && gmac_read(low_register(slot)) == low) {
            gmac_write(high_register(slot), 0);
            mac.permanent_slots &= ~(1u << slot);
            break;
        }
    }
    return ETH_MAC_OK;
}

int eth_mac_add_multicast(const eth_address &address)
{
    if (!mac.inited)
        return ETH_MAC_NOT_READY;
    mutex_guard guard{mac.lock};
    if (eth_mac_add_filter_addr(address, 0, false) != ETH_MAC_OK) {
        unsigned hash = hash_of(address);
        gmac_set_bits(hash >= 32 ? gmac_hash_high : gmac_hash_low, 1u << hash % 32);
    }
    return ETH_MAC_OK;
}

int eth_mac_clear_multicast()
{
    if (!mac.inited)
        return ETH_MAC_NOT_READY;
    mutex_guard guard{mac.lock};
    for (unsigned slot = 1; slot < slot_count; ++slot) {
        if (!(mac.permanent_slots & 1u << slot))
            gmac_write(high_register(slot), 0);
    }
    clear_hash();
    return ETH_MAC_OK;
}
