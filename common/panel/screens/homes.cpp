#include "common/panel/screens/homes.h"

#include <algorithm>
#include <iterator>

namespace {

// clang-format off
constexpr panel_home homes[] = {
    {UI_STATE_COPY_IDLE, KEY_COPY, UI_STATE_MENU_FROM_COPY, UI_STATE_COPYING,
     UI_STATE_SCANNING_FROM_COPY, UI_STATE_PRINTING_FROM_COPY, UI_STATE_PWRSAVE_FROM_COPY},
    {UI_STATE_IDCOPY_IDLE, KEY_IDCOPY, UI_STATE_MENU_FROM_ID, UI_STATE_COPYING_ID,
     UI_STATE_SCANNING_FROM_ID, UI_STATE_PRINTING_FROM_ID, UI_STATE_PWRSAVE_FROM_ID},
    {UI_STATE_BILLCOPY_IDLE, KEY_BILLCOPY, UI_STATE_MENU_FROM_BILL, UI_STATE_COPYING_BILL,
     UI_STATE_SCANNING_FROM_BILL, UI_STATE_PRINTING_FROM_BILL, UI_STATE_PWRSAVE_FROM_BILL},
    {UI_STATE_SCAN_IDLE, KEY_SCAN, UI_STATE_MENU_FROM_SCAN, UI_STATE_COPYING,
     UI_STATE_SCANNING, UI_STATE_PRINTING_FROM_SCAN, UI_STATE_PWRSAVE_FROM_SCAN},
    {UI_STATE_SCAN_MERGE_IDLE, KEY_SCAN, UI_STATE_MENU_FROM_SCAN_MERGE, UI_STATE_COPYING,
     UI_STATE_SCANNING_MERGE, UI_STATE_PRINTING_FROM_SCAN_MERGE, UI_STATE_PWRSAVE_FROM_SCAN},
};
// clang-format on

}  // namespace

const panel_home &panel_home_of(uiapp_state_t state)
{
    auto belongs = [state](const panel_home &each) {
        return state == each.state || state == each.menu || state == each.copying ||
               state == each.scanning || state == each.printing || state == each.power_save;
    };
    const panel_home *found = std::ranges::find_if(homes, belongs);
    return found != std::end(homes) ? *found : homes[0];
}

const panel_home *panel_home_by_key(panel_key key)
{
    const panel_home *found = std::ranges::find(homes, key, &panel_home::key);
    return found != std::end(homes) ? found : nullptr;
}
