/*
 * A shell command shows the last noted colour space and switches printing between two job classes.
 * Switching on overwrites the scheduler's own entry for `ejob_PrintIO` after saving it here, and
 * switching off puts the saved entry back. The presence of that saved entry is the on/off state
 * that `image_pipe_ued_print` reports, so there is no separate flag to keep in step.
 */
#include "common/imaging/generators/image_pipe_cmd.h"

#include <optional>
#include <string_view>

#include "common/base/debug/assert.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/pages/modes/print_mode.h"
#include "common/system/jobs/job_classes.h"

namespace {

// This build has no image capture: "capture" is accepted, and does nothing.
constexpr char help[] = "PIPP PIPR Generator:\n"
                        "      color_space - returns last selected color space name\n"
                        "      ued_print 0:1 - enable printing with error diffusion\n"
                        "      capture 0:1 - enable image capture (if fw build supports it)";

struct {
    std::optional<job_class_t> saved_print_class;  // while error diffusion is on
    const char *color_space_name = "none";
    std::uint32_t color_space_id = 0;
} image_pipe;

void gen_set_ued_print_recipe(bool on)
{
    job_class_t &print_class = *sjm_find_job_class(ejob_PrintIO);
    // Repeated settings must stop here. A second "on" would save the diffusion class over the
    // original, and an "off" without a saved class would read an empty optional.
    if (on == image_pipe_ued_print())
        return;
    if (on) {
        image_pipe.saved_print_class = print_class;
        print_class = {.job_type = ejob_PrintIO,
                       .resource_count = 3,
                       .resources = {resource_pipp_pipr, resource_compress, e_Printer},
                       .kept = no_resource};
    } else {
        print_class = *image_pipe.saved_print_class;
        image_pipe.saved_print_class.reset();
    }
}

int image_pipe_cmd(int argc, char **argv)
{
    // Options are matched by their beginnings, and one that matches nothing prints nothing and
    // still returns `CMD_OK`.
    std::string_view option = argc > 1 ? argv[1] : "help";
    auto value = str_to_number<std::int32_t>(argc > 2 ? argv[2] : "");
    if (option.starts_with("help")) {
        cmd_printf("%s\n", help);
    } else if (option.starts_with("color_space")) {
        cmd_printf("color space selected: %s %ld\n", image_pipe.color_space_name,
                   image_pipe.color_space_id);
    } else if (option.starts_with("ued_print") && !value) {
        cmd_printf("Must specify a value, 0 or 1!\n");
    } else if (option.starts_with("ued_print")) {
        cmd_printf("Setting error diffusion print: %ld\n", *value);
        // Any number but 0 switches it on, so 5 acts like 1.
        gen_set_ued_print_recipe(*value != 0);
    }
    return CMD_OK;
}

}  // namespace

bool image_pipe_ued_print()
{
    return image_pipe.saved_print_class.has_value();
}

void image_pipe_note_color_space(const print_mode_t &mode)
{
    // Just the pointer is stored, so the name's text must stay valid after the page is done.
    image_pipe.color_space_name = mode.color_space_name;
    image_pipe.color_space_id = mode.color_space_id;
}

void image_pipe_cmd_init()
{
    int result = cmd_register("image_pipe", help, nullptr, nullptr, image_pipe_cmd);
    DBG_ASSERT(CMD_OK == result);
}
