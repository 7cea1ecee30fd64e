// refusals.h: which access points have the name of the wanted network, and which of them refuse its
// passphrase.
//
// A neighbour's network may have the same name and a stronger signal. So a station tries the one
// where it has failed least, and blames the passphrase only when all refuse it:
//
//     heard(one), heard(other)     choose the strongest with the fewest weighted_failures()
//     failed(one, 4)               has_untried() is true: look for the other at once
//     accepted(other)              `other` is preferred from now on
#pragma once

#include <vector>

#include "common/network/wifi/frames/headers.h"

class wifi_refusals {
public:
    // A scan has found it.
    void heard(const wifi_address &bssid);
    // An attempt has failed. `answers` is how often message 2 was sent and message 3 didn't follow.
    void failed(const wifi_address &bssid, unsigned answers);
    void accepted(const wifi_address &bssid);
    // A connection has ended.
    void lost(const wifi_address &bssid);

    // How many attempts have failed there since the last one that was accepted. The printer's own
    // network follows the station to its channel, and so loses its guests, who may be about to
    // enter the right passphrase. So once all refuse the present passphrase, a failure counts for
    // many if `channel`, the access point's, isn't that network's.
    unsigned weighted_failures(const wifi_address &bssid, std::uint8_t channel) const;
    // Whether there is another access point than the last one, where nothing has failed.
    bool has_untried() const;
    // Whether the passphrase is to blame: some refuse it, and none of the others that are there can
    // be joined.
    bool all_refuse() const;

private:
    struct access_point {
        wifi_address bssid;
        std::uint32_t heard_at;  // in ticks
        unsigned failures = 0, answers = 0;

        bool refuses() const;
        bool is_there() const;
    };
    access_point &entry(const wifi_address &bssid);

    std::vector<access_point> known_;
    wifi_address last_{};  // that has failed or was lost
};
