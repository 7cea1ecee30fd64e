#include "common/copy/to_host/cth_commands.h"

#include "common/copy/application/copy_log.h"
#include "common/copy/application/copyapp.h"
#include "common/copy/settings/copy_conf.h"
#include "common/copy/to_host/copy_to_host.h"

namespace {

bool parse_cth_copy_resize(byte_reader in)
{
    constexpr struct {
        cth_resize choice;
        copy_resize_t code;
    } resizes[] = {
        {cth_resize_4up, copy_resize_4up},
        {cth_resize_2up, copy_resize_2up},
        {cth_resize_a4_to_letter, copy_a4_to_letter},
        {cth_resize_letter_to_a4, copy_letter_to_a4},
        {cth_resize_full_page, copy_full_page},
        {cth_resize_custom, copy_resize_custom},
        {cth_resize_legal_to_letter, copy_legal_to_letter},
        {cth_resize_legal_to_a4, copy_legal_to_a4},
    };
    const std::uint8_t wanted = in.u8();
    const std::uint16_t percentage = in.be16();
    for (auto [choice, code] : resizes) {
        if (choice == wanted)
            return copyapp_nvram_set_resize(code, percentage);
    }
    return copyapp_nvram_set_resize(copy_resize_none, percentage);
}

bool parse_cth_copy_quality(byte_reader in)
{
    constexpr struct {
        cth_quality choice;
        copy_quality_t quality;
    } qualities[] = {
        {cth_quality_draft, copy_quality_draft},
        {cth_quality_text, copy_quality_text},
        {cth_quality_mixed, copy_quality_mixed},
        {cth_quality_film, copy_quality_film},
        {cth_quality_picture, copy_quality_picture},
        {cth_quality_fax_text, copy_quality_fax_text},
        {cth_quality_fax_mixed, copy_quality_fax_mixed},
    };
    const std::uint8_t wanted = in.u8(), color_mode = in.u8();
    if (color_mode != COPY_CMODE_MONO && color_mode != COPY_CMODE_COLOR) {
        COPY_LOG(1, "%s bad copy cmode=%d\n", __func__, color_mode);
        return false;
    }
    for (auto [choice, quality] : qualities) {
        if (choice == wanted)
            return copyapp_nvram_set_quality_and_color(quality, color_mode);
    }
    COPY_LOG(1, "%s unknown cth quality=%d\n", __func__, wanted);
    return false;
}

bool parse_cth_tint(byte_reader in)
{
    std::uint8_t red = in.u8(), green = in.u8(), blue = in.u8();
    copyapp_nvram_set_color_tint(red, green, blue);
    return true;
}

bool parse_cth_orientation(byte_reader in)
{
    std::uint8_t landscape = in.u8();
    if (landscape <= 1)
        copyapp_nvram_set_orientation(landscape);
    return landscape <= 1;
}

bool reset_config(byte_reader)
{
    return copyapp_nvram_set_copy_conf(copyapp_init_settings());
}

bool copy_id(byte_reader)
{
    return copyapp_id_copy_start_job();
}

template <bool (*setter)(std::uint32_t)>
bool set(byte_reader in)
{
    return setter(in.u8());
}

template <copy_answer answer>
bool tell(byte_reader)
{
    copyapp_copy_input(answer);
    return true;
}

constexpr struct {
    cth_command command;
    bool (*run)(byte_reader in);
} commands[] = {
    {cth_set_resize, parse_cth_copy_resize},
    {cth_next, tell<copy_answer_next>},
    {cth_set_quality, parse_cth_copy_quality},
    {cth_set_num_copies, set<copyapp_nvram_set_num_copies>},
    {cth_set_brightness, set<copyapp_nvram_set_brightness>},
    {cth_id_copy, copy_id},
    {cth_id_next, tell<copy_answer_next>},
    {cth_id_finish, tell<copy_answer_finish>},
    {cth_set_tint, parse_cth_tint},
    {cth_set_color_mode, set<copyapp_nvram_set_color_mode>},
    {cth_set_contrast, set<copyapp_nvram_set_contrast>},
    {cth_set_sharpness, set<copyapp_nvram_set_sharpness>},
    {cth_set_background, set<copyapp_nvram_set_background>},
    {cth_set_orientation, parse_cth_orientation},
    {cth_set_paper_size, set<copyapp_set_fp_paper_size>},
    {cth_reset_config, reset_config},
};

}  // namespace

bool parse_cth_message(byte_reader parameters)
{
    std::uint8_t wanted = parameters.u8();
    for (auto [command, run] : commands) {
        if (command == wanted)
            return run(parameters);
    }
    COPY_LOG(1, "%s unknown/unhandled cmd=%#x\n", __func__, wanted);
    return false;
}
