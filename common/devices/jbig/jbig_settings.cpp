// jbig_settings.cpp: a handle's configuration, as a whole and field by field.
#include <type_traits>

#include "common/devices/jbig/jbig_driver.h"

namespace {

// Changes one field of the handle's copy; the registers follow with jbig_program_registers().
// type_identity_t keeps `value` out of the deduction, so Field comes from the member alone.
// Otherwise the plain 0 for low_bits would deduce int against std::uint8_t and not compile.
template <typename Field>
int set(jbig_handle_t *handle, Field jbig_config_t::*field, std::type_identity_t<Field> value)
{
    if (!jbig_is_open(handle))
        return -1;
    handle->config.*field = value;
    return 0;
}

}  // namespace

int jbig_get_config(jbig_handle_t *handle, jbig_config_t *config)
{
    if (!jbig_is_open(handle) || !config)
        return -1;
    *config = handle->config;
    return 0;
}

int jbig_set_config(jbig_handle_t *handle, const jbig_config_t *config)
{
    if (!jbig_is_open(handle) || !config)
        return -1;
    // Replaces all fields at once, including those set singly before, and checks none of the
    // values.
    handle->config = *config;
    return 0;
}

// Sets the fields that follow from the image's parameters. The direction, ctrl12, ctrl9 and
// low_bits keep their values, so they may be chosen before or after this call.
int jbig_set_bih_params(jbig_handle_t *handle, std::uint8_t select_ctrl8, std::uint32_t xd,
                        std::uint32_t yd, std::uint32_t l0, std::uint32_t options)
{
    if (!jbig_is_open(handle))
        return -1;
    jbig_config_t &config = handle->config;
    config.ctrl8 = select_ctrl8 != 0;
    // Inverted, because the option asks for two lines and the field for three.
    config.three_line_template = !(options & JBIG_OPTION_LRLTWO);
    config.tpbon = options & JBIG_OPTION_TPBON;
    // Also lets low_bits through to the register.
    config.ctrl15 = true;
    config.xd = xd;
    config.yd = yd;
    config.l0 = l0;
    // Derived from the width here; a different line length must be set after this call.
    config.output_line_bytes = jbig_row_bytes(xd);
    return 0;
}

// The choice takes effect when jbig_start_core() reads it.
int jbig_select_decode(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::decode, true);
}

int jbig_select_encode(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::decode, false);
}

int jbig_set_template_2(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::three_line_template, true);
}

int jbig_set_template_0(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::three_line_template, false);
}

int jbig_set_tpbon(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::tpbon, true);
}

int jbig_clear_tpbon(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::tpbon, false);
}

int jbig_set_ctrl15(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::ctrl15, true);
}

int jbig_clear_ctrl15(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::ctrl15, false);
}

int jbig_set_ctrl12(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::ctrl12, true);
}

int jbig_clear_ctrl12(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::ctrl12, false);
}

int jbig_set_ctrl9(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::ctrl9, true);
}

int jbig_clear_ctrl9(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::ctrl9, false);
}

int jbig_set_ctrl8(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::ctrl8, true);
}

int jbig_clear_ctrl8(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::ctrl8, false);
}

int jbig_set_low_bits(jbig_handle_t *handle, std::uint8_t value)
{
    return set(handle, &jbig_config_t::low_bits, value);
}

// Leaves ctrl15 as it is.
int jbig_clear_low_bits(jbig_handle_t *handle)
{
    return set(handle, &jbig_config_t::low_bits, 0);
}

// Doesn't adapt output_line_bytes, as jbig_set_bih_params() does, so a new width needs
// jbig_set_config_word6() as well.
int jbig_set_config_word3(jbig_handle_t *handle, std::uint32_t xd)
{
    return set(handle, &jbig_config_t::xd, xd);
}

int jbig_set_config_word4(jbig_handle_t *handle, std::uint32_t yd)
{
    return set(handle, &jbig_config_t::yd, yd);
}

int jbig_set_config_word5(jbig_handle_t *handle, std::uint32_t l0)
{
    return set(handle, &jbig_config_t::l0, l0);
}

// With 0, the callback's row count stays at yd, within the limit of its status word, however much
// output is done.
int jbig_set_config_word6(jbig_handle_t *handle, std::uint32_t output_line_bytes)
{
    return set(handle, &jbig_config_t::output_line_bytes, output_line_bytes);
}
