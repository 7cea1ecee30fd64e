#include "common/pages/modes/print_mode.h"

#include <ostream>

#include <gtest/gtest.h>

#include "common/pages/job/print_records.h"
#include "common/pages/modes/print_tables.h"

namespace {

struct copy_case {
    const char *name;
    copied_page copied;
    std::uint16_t dpi;
    std::uint32_t factor;  // how many dots each pixel gets, both ways
    tone_use tone;
};

std::ostream &operator<<(std::ostream &out, const copy_case &shown)
{
    return out << shown.name;
}

constexpr copied_page normal(copy_quality_t quality, copy_layout_t layout = copy_layout_none)
{
    return {.quality = quality, .layout = layout};
}

constexpr copied_page card{
    .kind = copy_kind_id_card, .quality = copy_quality_id_card, .layout = copy_layout_2in1};
constexpr copied_page bill{.kind = copy_kind_bill, .quality = copy_quality_bill};

constexpr copy_case cases[] = {
    {"auto", normal(copy_quality_auto), 300, 2, tone_copy},
    // Here the dots are doubled later, when both documents are put on the sheet.
    {"auto_2in1", normal(copy_quality_auto, copy_layout_2in1), 300, 1, tone_copy},
    {"auto_4in1", normal(copy_quality_auto, copy_layout_4in1), 300, 2, tone_copy},
    {"auto_clone", normal(copy_quality_auto, copy_layout_clone_2x2), 300, 2, tone_copy},
    {"draft", normal(copy_quality_draft), 300, 2, tone_copy},
    {"draft_2in1", normal(copy_quality_draft, copy_layout_2in1), 300, 2, tone_copy},
    {"text", normal(copy_quality_text), 600, 1, tone_text_copy},
    {"text_2in1", normal(copy_quality_text, copy_layout_2in1), 600, 1, tone_text_copy},
    {"mixed", normal(copy_quality_mixed), 600, 1, tone_copy},
    {"picture", normal(copy_quality_picture), 600, 1, tone_copy},
    {"fax_text", normal(copy_quality_fax_text), 300, 2, tone_copy},
    {"id_card", card, 300, 2, tone_copy},
    {"bill", bill, 600, 1, tone_copy},
};

}  // namespace

class CopyModes : public testing::TestWithParam<copy_case> {};

INSTANTIATE_TEST_SUITE_P(Copies, CopyModes, testing::ValuesIn(cases),
                         [](const auto &info) { return info.param.name; });

TEST_P(CopyModes, follow_kind_layout_and_quality)
{
    const copy_case &expected = GetParam();
    print_mode_t mode;
    PAGE_DATA page{.DocType = e_COPYPAGE,
                   .RESOLUTION_X = expected.dpi,
                   .RESOLUTION_Y = expected.dpi,
                   .copied = expected.copied,
                   .print_mode = &mode};
    print_mode_update(&page);
    EXPECT_EQ(mode.horizontal_factor, expected.factor);
    EXPECT_EQ(mode.vertical_numerator, expected.factor);
    EXPECT_EQ(mode.tone_curves, print_tables_tone_curves(expected.tone, false));
}
