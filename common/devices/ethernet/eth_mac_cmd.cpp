// eth_mac_cmd.cpp: the command "ethdrv".
#include <string_view>

#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/devices/ethernet/eth_mac_context.h"
#include "common/devices/interrupt/irq.h"

namespace {

eth_mac_context &mac = g_eth_mac_ctxt;

constexpr std::uint32_t restart_ticks = 50;

// Keeps threads and the interrupt handler off the rings.
class rings_guard {
public:
    ~rings_guard()
    {
        if (was_enabled_)
            irq_enable(mac.platform->interrupt);
    }

private:
    mutex_guard threads_{mac.lock};
    bool was_enabled_ = irq_disable(mac.platform->interrupt);
};

const char *mark(bool applies, const char *text)
{
    return applies ? text : "";
}

void dump_tx_ring()
{
    rings_guard guard;
    cmd_printf("tx_started=%d tx_state=%d\n", (gmac_read(gmac_operation_mode) & gmac_start_tx) != 0,
               gmac_tx_state(gmac_read(gmac_status)));
    cmd_printf("tdes=%08x\n", gmac_read(gmac_current_tdes));
    cmd_printf("tbuf=%08x\n", gmac_read(gmac_current_tbuf));
    cmd_printf("tdes chain:\n");
    cmd_printf("IDX  TDES     TDES0    TDES1    BUFFER   LEN  FLAGS\n");
    for (unsigned i = 0; i < mac.tdes_chain.count(); ++i) {
        const eth_mac_descriptor_t &d = mac.tdes_chain.fetch(i);
        cmd_printf("%3d: %08x %08x %08x %08x %-4d %08x %s%s%s%s\n", i, mac.tdes_chain.address(i),
                   d.des0, d.des1, d.des2, d.buffer_size(), d.sw_flags,
                   mark(d.is_owned_by_dma(), "OWN "), mark(i == mac.tx.insert_idx, "insert_idx "),
                   mark(i == mac.tx.isr_idx, "isr_idx "),
                   mark(i == mac.tx.complete_idx, "complete_idx "));
    }
}

int show_state(int argc, char **argv)
{
    if (argc > 2)
        return CMD_USAGE_ERROR;
    std::string_view which = argc == 2 ? argv[1] : "";
    if (which != "tx")
        eth_mac_dump_rx_ring(cmd_printf);
    if (which != "rx")
        dump_tx_ring();
    return CMD_OK;
}

struct counter {
    const char *label;
    std::uint32_t eth_mac_driver_stats::*value;
};

#define COUNTER(name) (counter{#name ":", &eth_mac_driver_stats::name})
constexpr counter counters[] = {
    COUNTER(rx_frames),
    COUNTER(rx_g_frames),
    COUNTER(rx_bytes),
    COUNTER(rx_late_collision_errs),
    COUNTER(rx_giant_frame_errs),
    COUNTER(rx_crc_errs),
    COUNTER(rx_ip_chksum_offload_errs),
    COUNTER(rx_tcp_chksum_offload_errs),
    COUNTER(rx_misc_errs),
    COUNTER(tx_frames),
    COUNTER(tx_g_frames),
    COUNTER(tx_bytes),
    COUNTER(tx_ip_chksum_offload_errs),
    COUNTER(tx_tcp_chksum_offload_errs),
    COUNTER(tx_jabber_errs),
    COUNTER(tx_frame_flushed_errs),
    COUNTER(tx_underflow_errs),
    COUNTER(tx_bad_carrier_errs),
    COUNTER(tx_late_collision_errs),
    COUNTER(tx_excess_collision_errs),
    COUNTER(tx_excess_deferral_errs),
    COUNTER(tx_deferral_cnt),
    COUNTER(tx_collision_cnt),
    COUNTER(tx_misc_errs),
};
#undef COUNTER

int show_stats(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    // A copy, since printing may wait for the network.
    const eth_mac_driver_stats stats = mac.stats;
    cmd_printf("\nEthernet Statistics\n");
    for (const auto &[label, value] : counters)
        cmd_printf("%-28s%u\n", label, stats.*value);

    std::uint32_t total = bus_read32(lp_total_frames);
    std::uint32_t filtered = bus_read32(lp_filtered_frames);
    auto percent = static_cast<int>(total ? std::uint64_t{filtered} * 100 / total : 0);
    cmd_printf("lp_total_frames:            %d\n", total);
    cmd_printf("lp_filtered_frames:         %d (%d%%)\n", filtered, percent);
    cmd_printf("rx_missed_ints:             %d\n", stats.rx_missed_ints);
    cmd_printf("DMA status reg:             %08x\n", stats.status_at_missed_int);
    return CMD_OK;
}

int poll_tx(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_printf("Polling tx...\n");
    gmac_write(gmac_tx_poll_demand, 0);
    return CMD_OK;
}

int restart_tx(int argc, char **)
{
    if (argc != 1)
        return CMD_USAGE_ERROR;
    cmd_printf("Restarting tx...\n");
    mutex_guard guard{mac.lock};
    if (!mac.is_started() || mac.cur_pwr_mode != ETH_MAC_D0)
        return CMD_ERROR;
    gmac_clear_bits(gmac_operation_mode, gmac_start_tx);
    tx_thread_sleep(restart_ticks);
    gmac_set_bits(gmac_operation_mode, gmac_start_tx);
    return CMD_OK;
}

// Sends a descriptor's frame again, to move a DMA that has stopped there. The buffer must be the
// one that the descriptor holds, since its owner will free whatever comes back.
int give_to_dma(int argc, char **argv)
{
    std::uint32_t index, buffer, length;
    if (argc != 4 || str_to_u32(argv[1], &index) != 0 || str_to_u32(argv[2], &buffer) != 0 ||
        str_to_u32(argv[3], &length) != 0)
        return CMD_USAGE_ERROR;
    rings_guard guard;
    eth_mac_descriptor_t *descriptor =
        index < mac.tdes_chain.count() ? &mac.tdes_chain.fetch(index) : nullptr;
    if (!descriptor || buffer != descriptor->des2 || length == 0 ||
        length > descriptor->buffer_size()) {
        cmd_printf("tdes %u doesn't hold %u bytes at 0x%08x\n", index, length, buffer);
        return CMD_ERROR;
    }
    cmd_printf("Setting OWN bit for tdes %d...\n", index);
    descriptor->des1 = (descriptor->des1 & ~des1_buffer_size) | tdes1_first | tdes1_last | length;
    descriptor_ring::publish(*descriptor);
    descriptor->des0 |= des0_own;  // last, since the DMA may begin at once
    descriptor_ring::publish(*descriptor);
    return CMD_OK;
}

constexpr cmd_definition commands[] = {
    {"ethdrv", "Ethernet MAC driver commands", nullptr, nullptr, nullptr},
    {"ethdrv state", "Show the DMA state and the descriptor rings", "[rx | tx]", nullptr,
     show_state},
    {"ethdrv stats", "Show the driver's statistics", "", nullptr, show_stats, cmd_harmless},
    {"ethdrv poll", "Have the transmit DMA look at its ring", "", nullptr, poll_tx},
    {"ethdrv restart", "Stop the transmit DMA for half a second", "", nullptr, restart_tx},
    {"ethdrv own", "Give a filled transmit descriptor to the DMA", "<index> <buffer> <length>",
     nullptr, give_to_dma},
};

}  // namespace

void eth_mac_dump_rx_ring(int (*print)(const char *format, ...))
{
    rings_guard guard;
    print("rx_started=%d rx_state=%d\n", (gmac_read(gmac_operation_mode) & gmac_start_rx) != 0,
          gmac_rx_state(gmac_read(gmac_status)));
    print("rdes=%08x\n", gmac_read(gmac_current_rdes));
    print("rbuf=%08x\n", gmac_read(gmac_current_rbuf));
    print("rdes chain:\n");
    print("IDX  RDES     RDES0    RDES1    BUFFER   LEN  CTXT     FLAGS\n");
    for (unsigned i = 0; i < mac.rdes_chain.count(); ++i) {
        const eth_mac_descriptor_t &d = mac.rdes_chain.fetch(i);
        auto context = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(d.buf_ctxt2));
        print("%3d: %08x %08x %08x %08x %-4d %08x %s%s%s%s\n", i, mac.rdes_chain.address(i), d.des0,
              d.des1, d.des2, d.buffer_size(), context, mark(d.is_owned_by_dma(), "OWN "),
              mark(i == mac.rx.isr_idx, "isr_idx "), mark(i == mac.rx.accept_idx, "accept_idx "),
              mark(d.is_seen(), "P "));
    }
    print("\n");
}

void eth_mac_register_commands()
{
    cmd_register_all(commands);
}
