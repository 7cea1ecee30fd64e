// guest_chip_fixture.h: a Wi-Fi module without firmware, for tests of the Wi-Fi layer. Its station
// is a machine::wifi_guest, so it joins the networks in the air for real. Its access point only
// notes what it was told.
//
//     guest_chip chip{board.air()};              // before the printer starts
//     board.usb_host().plug(chip.module);
#pragma once

#include <cstring>
#include <deque>
#include <functional>
#include <string>

#include "common/base/threads/threads.h"
#include "common/devices/usb_host/usb_wlan.h"
#include "common/network/wifi/arvo2100/apply/arvo_apply.h"
#include "common/network/wifi/chip.h"
#include "common/network/wifi/frames/elements.h"
#include "common/network/wifi/interface/wifi_events.h"
#include "kits/kernel/start.h"
#include "machine/core/core.h"
#include "machine/radio/guest.h"
#include "machine/usb/host_port_fixture.h"

class guest_chip {
public:
    explicit guest_chip(machine::air &around) : guest_{around, address, wire_}
    {
        self = this;
        wlan_register_transport(transport);
        wire_.on_arrival([] { self->post([] { self->receive(); }); });
    }

    bulk_module module{0x007A, 0x8888};  // the vendor and product of an ARVO2100
    // What scans find. Joining depends on what the air holds.
    std::vector<scan_entry> networks{network("home", WIFI_SEC_WPA2, 6, -45),
                                     network("cafe", WIFI_SEC_OPEN, 1, -72)};
    unsigned scans = 0, starts = 0;
    std::string access_point;  // "name|key|channel", while it runs
    bool scan_fails = false;
    wifi_credentials joined_with{};

    static scan_entry network(const char *ssid, wifi_sec_mode_t security, std::uint8_t channel,
                              std::int8_t dbm)
    {
        scan_entry entry{};
        std::strncpy(entry.ssid, ssid, wifi_max_ssid);
        entry.mode = WIFI_INFRASTRUCTURE;
        entry.sec_mode = security;
        entry.channel = channel;
        entry.signal_dbm = dbm;
        return entry;
    }

private:
    static constexpr machine::mac_address address{2, 0, 0, 0, 0, 0x77};

    static inline guest_chip *self;

    machine::cable wire_;
    machine::wifi_guest guest_;
    std::deque<std::function<void()>> work_;
    tx_semaphore waiting_;
    tx_thread thread_;
    bool is_up_[2] = {};

    // Has the fixture's own thread do it, as a driver would: the air calls back outside all
    // threads.
    void post(std::function<void()> work)
    {
        work_.push_back(std::move(work));
        machine::interrupt([this] {
            tx_irq_enter();
            tx_semaphore_put(waiting_);
            tx_irq_leave();
        });
    }

    static void run(std::uintptr_t)
    {
        for (;;) {
            tx_semaphore_get(self->waiting_, TX_WAIT_FOREVER);
            auto work = std::move(self->work_.front());
            self->work_.pop_front();
            work();
        }
    }

    void receive()
    {
        while (wire_.waiting()) {
            machine::frame frame = wire_.take();
            std::uint8_t *buffer;
            int size;
            void *context;
            wifi_intf_get_rx_buffer(&buffer, &size, &context);
            if (!buffer || static_cast<int>(frame.size()) > size)
                continue;
            std::ranges::copy(frame, buffer);
            wifi_intf_rx(WIFI_INTF_STA, buffer, static_cast<int>(frame.size()), context);
        }
    }

    void end_join(machine::wifi_guest::outcome result)
    {
        if (result == machine::wifi_guest::outcome::joined) {
            wifi_sta_set(WLAN_ASSOCIATED);
            wifi_intf_sta_set_link_status(WIFI_INTF_LINK_EVENT_UP);
            return;
        }
        bool is_refused = result == machine::wifi_guest::outcome::no_keys;
        wifi_sta_set_bad_passphrase(is_refused);
        wifi_sta_set(is_refused ? WLAN_BAD_KEY_ERROR : WLAN_SSID_NO_FOUND);
    }

    static int switch_vif(std::uint8_t vif, bool on)
    {
        self->is_up_[vif] = on;
        if (!on && vif == WIFI_INTF_STA)
            self->guest_.leave();
        if (!on && vif == WIFI_INTF_UAP)
            self->access_point.clear();
        return 0;
    }

    static int start(wlan_card_type)
    {
        if (self->starts++ == 0) {
            tx_semaphore_create(self->waiting_, "guest", 0);
            threads_start(self->thread_, "guest", run, {.stack_size = 16384, .time_slice = 0});
        }
        wifi_chip_attach(chip);
        return 0;
    }

    static void stop()
    {
        self->guest_.leave();
        self->is_up_[0] = self->is_up_[1] = false;
        wifi_chip_detach();
    }

    static int join(const char *ssid, const wifi_credentials &credentials)
    {
        self->joined_with = credentials;
        self->guest_.join(ssid, credentials.key, [](machine::wifi_guest::outcome result) {
            self->post([=] { self->end_join(result); });
        });
        return 0;
    }

    static constexpr wlan_pipe_plan pipes[] = {
        {.endpoint = 1, .direction = RTU_IN, .max_pending = 6},
        {.endpoint = 2, .direction = RTU_OUT, .max_pending = 6},
    };
    static constexpr wlan_transport transport{
        .chip = WIFI_CHIP_ARVO2100,
        .thread_name = "guest_complete",
        .pipes = pipes,
        .packet_size_pipe = 2,
        .start = start,
        .complete = [](const rtu_message &, unsigned, void *) {},
        .stop = stop,
        .removed = [] {},
    };

    static constexpr wifi_chip chip{
        .apply_station = arvo_wConfigApplyStaSettings,
        .apply_access_point = arvo_wConfigApplyUapSettings,
        .turn_on = [](std::uint8_t vif) { return switch_vif(vif, true); },
        .turn_off = [](std::uint8_t vif) { return switch_vif(vif, false); },
        .is_up = [](std::uint8_t vif) { return self->is_up_[vif]; },
        .join = join,
        .create_access_point =
            [](const char *ssid, const wifi_credentials &credentials, std::uint8_t channel, bool) {
                self->access_point =
                    std::string{ssid} + "|" + credentials.key + "|" + std::to_string(channel);
                return 0;
            },
        .get_mac_addr =
            [](std::uint8_t vif, std::uint8_t *six_bytes) {
                std::ranges::copy(address, six_bytes);
                six_bytes[5] = static_cast<std::uint8_t>(six_bytes[5] + vif);
                return 0;
            },
        .scan =
            [](const char *, scan_info &found) {
                ++self->scans;
                tx_thread_sleep(TX_TICKS_PER_SECOND);
                if (self->scan_fails)
                    return -1;
                std::ranges::copy(self->networks, found.entries);
                found.count = static_cast<std::uint8_t>(self->networks.size());
                return 0;
            },
        .can_send = [](std::uint8_t) { return true; },
        .send =
            [](std::uint8_t, std::uint8_t *frame, int length, void *context) {
                self->wire_.transmit({frame, static_cast<std::size_t>(length)});
                wifi_intf_tx_done(frame, length, context);
                return 0;
            },
        .is_connected =
            [](std::uint8_t vif) { return vif == WIFI_INTF_STA && self->guest_.is_connected(); },
        .get_signal =
            [](std::int32_t *dbm) {
                *dbm = -45;
                return self->guest_.is_connected() ? 0 : -1;
            },
    };
};
