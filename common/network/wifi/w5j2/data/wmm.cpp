#include "common/network/wifi/w5j2/data/wmm.h"

#include <algorithm>

#include "common/network/wifi/frames/elements.h"

namespace {

constexpr std::size_t first_ac_record = 8;  // in the element's body

// An access point numbers the categories differently.
constexpr wlan_access_category categories_by_aci[] = {WLAN_AC_BE, WLAN_AC_BK, WLAN_AC_VI,
                                                      WLAN_AC_VO};

}  // namespace

wlan_access_category wlan_wmm_tid_access_category(std::uint8_t priority)
{
    constexpr wlan_access_category categories[wlan_tids] = {WLAN_AC_BE, WLAN_AC_BK, WLAN_AC_BK,
                                                            WLAN_AC_BE, WLAN_AC_VI, WLAN_AC_VI,
                                                            WLAN_AC_VO, WLAN_AC_VO};
    return priority < wlan_tids ? categories[priority] : WLAN_AC_BE;
}

// Sorts by the mean time until a category may send. For each, the element has
//
//     AIFSN, number of the category (1) | exponents of its contention windows (1) | limit (2)
void wlan_wmm::rank_access_categories(byte_span parameter_element)
{
    ac_order = {WLAN_AC_VO, WLAN_AC_VI, WLAN_AC_BE, WLAN_AC_BK};
    byte_reader in{parameter_element};
    in.skip(first_ac_record);
    unsigned delay[wlan_access_categories] = {};
    for (std::size_t i = 0; i < wlan_access_categories; ++i) {
        std::uint8_t aci_and_aifsn = in.u8(), windows = in.u8();
        in.skip(2);
        unsigned least_window = (1u << (windows & 0x0F)) - 1;
        delay[categories_by_aci[aci_and_aifsn >> 5 & 3]] =
            least_window / 2 + (aci_and_aifsn & 0x0F);
    }
    if (!in.failed())
        std::ranges::stable_sort(ac_order, {}, [&](auto category) { return delay[category]; });
}

wlan_access_category wlan_wmm::substitute(wlan_access_category category) const
{
    if (!ac_state[category].is_blocked)
        return category;
    for (int lower = category - 1; lower >= 0; --lower)
        if (!ac_state[lower].is_blocked && !ac_state[lower].needs_admission)
            return static_cast<wlan_access_category>(lower);
    return WLAN_AC_BK;
}

std::uint8_t wlan_wmm::effective_tid(std::uint8_t priority) const
{
    wlan_access_category category = wlan_wmm_tid_access_category(priority);
    std::size_t place = wlan_ac_tid_pairs[category][1] == priority ? 1 : 0;
    return wlan_ac_tid_pairs[substitute(category)][place];
}

std::uint8_t wlan_wmm::ac_rank(std::uint8_t priority) const
{
    wlan_access_category category = substitute(wlan_wmm_tid_access_category(priority));
    return static_cast<std::uint8_t>(std::ranges::find(ac_order, category) - ac_order.begin());
}
