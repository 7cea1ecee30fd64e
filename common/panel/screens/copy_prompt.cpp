// copy_prompt.cpp: what the display says while a copy waits for the next side or original.
#include "common/copy/application/copyapp.h"
#include "common/panel/display/panel_display.h"
#include "common/panel/status/panel_calls.h"
#include "common/panel/texts/panel_texts.h"

bool panel_copy_needs_sides()
{
    return copyapp_get_copy_kind() == copy_kind_id_card || copyapp_get_layout_resize() != 0;
}

void panel_copy_show_prompt()
{
    bool turns_card = copyapp_get_copy_kind() == copy_kind_id_card;
    lcd_show_lines(
        panel_text_get(turns_card ? panel_text::back_side_start : panel_text::scan_next_start), "");
}
