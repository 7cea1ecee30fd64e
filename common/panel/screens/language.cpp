#include "common/panel/screens/language.h"

#include <iterator>

#include "common/panel/panel_log.h"
#include "common/panel/screens/ui_state.h"
#include "common/panel/status/panel_events.h"
#include "common/panel/system_interface/ui_sys_platform.h"
#include "common/panel/texts/panel_texts.h"
#include "common/system/pipes/acl.h"

namespace {

constexpr std::uint16_t acl_panel_language = 0xFF22;

// The languages by their numbers in the command.
constexpr panel_language by_number[] = {
    language_chinese,
    language_english,
    language_italian,
    language_russian,
    language_french,
    language_spanish,
    language_traditional_chinese,
    language_japanese,
    language_turkish,
    language_german,
};

int run_language(IOReg *pipe, const std::uint8_t *block, std::uintptr_t)
{
    std::uint8_t number = block[acl_parameters_offset];
    if (number < std::size(by_number))
        mfp_panel_language_set(by_number[number], true);
    acl_send_status(pipe, acl_panel_language, number < std::size(by_number));
    return 0;
}

}  // namespace

void panel_language_init()
{
    acl_register_cmd(acl_panel_language, run_language, 0);
}

std::uint8_t mfp_panel_language_get()
{
    return plat_oem_settings().country_code;
}

void mfp_panel_language_set(std::uint8_t code, bool redraws)
{
    LOG_LINE(panel_log_id, LOG_NOTICE, "%s: %d===\n", __func__, code);
    ui_sys_set_country_code(code);
    Language(mfp_panel_language_get());
    if (redraws)
        pnl_sts_event_set(UI_EVT_REFRESH);
}

std::string panel_percentage(std::uint32_t percentage)
{
    const std::string number = std::to_string(percentage);
    return mfp_panel_language_get() == language_turkish ? '%' + number : number + '%';
}
