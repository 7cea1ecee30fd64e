// wmm.h: which frames of an interface go first (Wi-Fi Multimedia).
//
// A frame's priority (0 to 7, also called TID) belongs to one of four access categories, each with
// two priorities. The access point says which category goes first, and may close some of them.
#pragma once

#include <array>
#include <cstdint>

#include "common/base/bytes/byte_reader.h"

// Background, best effort, video and voice.
enum wlan_access_category : std::uint8_t { WLAN_AC_BK, WLAN_AC_BE, WLAN_AC_VI, WLAN_AC_VO };
constexpr std::size_t wlan_access_categories = 4, wlan_tids = 8;

// Without WMM, all categories are open and in their usual order.
struct wlan_wmm {
    // The state of each category, as the module last reported it.
    struct {
        bool is_blocked, needs_admission, is_admitted;
    } ac_state[wlan_access_categories] = {};

    std::array<wlan_access_category, wlan_access_categories> ac_order{WLAN_AC_VO, WLAN_AC_VI,
                                                                      WLAN_AC_BE, WLAN_AC_BK};

    // Takes the order from the body of a WMM parameter element. A short one gives the usual order.
    void rank_access_categories(byte_span parameter_element);

    // The priority with which a frame really goes. While its category is closed, that is one of the
    // next lower category that is open.
    std::uint8_t effective_tid(std::uint8_t priority) const;
    // The place of that category in the order, 0 for the first.
    std::uint8_t ac_rank(std::uint8_t priority) const;

private:
    wlan_access_category substitute(wlan_access_category category) const;
};

// Priorities above 7 are best effort.
wlan_access_category wlan_wmm_tid_access_category(std::uint8_t priority);
// The two priorities of each category.
constexpr std::uint8_t wlan_ac_tid_pairs[wlan_access_categories][2] = {
    {1, 2}, {0, 3}, {4, 5}, {6, 7}};
