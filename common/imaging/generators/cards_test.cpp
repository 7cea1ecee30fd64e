// What becomes of ID cards that lie askew on the glass.
#include <cmath>
#include <numbers>

#include "common/imaging/generators/card_angle.h"
#include "common/imaging/generators/card_search.h"
#include "common/imaging/generators/generator_fixture.h"
#include "common/imaging/generators/nup_layout.h"

namespace {

constexpr std::uint32_t page_width = 2368, page_rows = 1696;  // 300 dpi
constexpr int card_width = 1011, card_rows = 638;
constexpr std::uint32_t sheet_width = 4864, sheet_height = 6784;  // 600 dpi

constexpr int number_left = 350, number_right = 950, number_top = 530, number_bottom = 590;

bool is_number(int x, int y)
{
    return x >= number_left && x < number_right && y >= number_top && y < number_bottom;
}

// How dark the card is, as if it lay straight with its corner at (0, 0): a frame, a photograph,
// some lines of text, and below them the number by which the front is known.
bool is_dark_on_card(int x, int y)
{
    constexpr int frame = 12;
    bool is_frame = x < frame || y < frame || x >= card_width - frame || y >= card_rows - frame;
    bool is_photo = x >= 60 && x < 320 && y >= 120 && y < 460;
    bool is_text = x >= 400 && x < 900 && y >= 120 && y < 400 && y % 70 < 20 && x % 20 < 14;
    return is_frame || is_photo || is_text || is_number(x, y);
}

// A page with the card on it, turned clockwise by so many degrees around its middle.
picture page_with_card(double degrees, int middle_x, int middle_y)
{
    double cosine = std::cos(degrees * std::numbers::pi / 180);
    double sine = std::sin(degrees * std::numbers::pi / 180);
    return make_picture(PACKED_RGB, page_width, page_rows, 24, [&](auto i, auto row) {
        double x = static_cast<int>(i / 3) - middle_x, y = static_cast<int>(row) - middle_y;
        auto card_x = static_cast<int>(std::floor(x * cosine + y * sine)) + card_width / 2;
        auto card_y = static_cast<int>(std::floor(y * cosine - x * sine)) + card_rows / 2;
        bool is_card = card_x >= 0 && card_x < card_width && card_y >= 0 && card_y < card_rows;
        return is_card ? is_dark_on_card(card_x, card_y) ? 60 : 235 : 255;
    });
}

// The first row in which most of these columns are black.
std::uint32_t top_edge(const picture &dots, std::uint32_t left, std::uint32_t right)
{
    for (std::uint32_t y = 0; y < dots.rows; ++y) {
        std::uint32_t count = 0;
        for (std::uint32_t x = left; x < right; ++x)
            count += dots.at(x, y);
        if (count > (right - left) / 2)
            return y;
    }
    return dots.rows;
}

void as_card(PAGE_DATA &page)
{
    page.DocType = e_COPYPAGE;
    page.RESOLUTION_X = page.RESOLUTION_Y = 300;
    page.copied = {.kind = copy_kind_id_card,
                   .quality = copy_quality_id_card,
                   .layout = copy_layout_2in1,
                   .deskew = true};
    page.nup.sheet_width = sheet_width;
    page.nup.sheet_height = sheet_height;
}

}  // namespace

class Cards : public generator_test, public testing::WithParamInterface<int> {};

TEST_P(Cards, are_straightened_and_turned_upright)
{
    picture dots =
        pass(GEN_PIPP_PIPR_ID_DESKEW_ID, page_with_card(GetParam(), 1200, 800), 64, as_card);
    ASSERT_TRUE(got.page.copied.card_was_found);
    EXPECT_EQ(got.bands.size(), 1u);
    // The card has a margin around it, and lies where id_card_page.cpp puts it. The dots have twice
    // the resolution.
    constexpr std::uint32_t indent = 600;
    EXPECT_NEAR(dots.rows, 2 * (card_rows + 2 * card_rules_for_8_bits.crop_margin_rows), 60);
    const std::uint32_t left = 2 * (indent + card_rules_for_8_bits.crop_margin_columns);
    const std::uint32_t right = left + 2 * card_width;
    std::uint32_t at_left = top_edge(dots, left + 100, left + 200);
    std::uint32_t at_right = top_edge(dots, right - 200, right - 100);
    EXPECT_LT(at_left, 100u);
    EXPECT_NEAR(at_left, at_right, 20);
    // Most dots in the middle of the number are black.
    constexpr std::uint32_t number_middle = 2 * (number_top + number_bottom) / 2;
    constexpr int into_number = 50;
    const std::uint32_t first = left + 2 * (number_left + into_number);
    const std::uint32_t end = left + 2 * (number_right - into_number);
    std::uint32_t number_dots = 0;
    for (std::uint32_t x = first; x < end; ++x)
        number_dots += dots.at(x, at_left + number_middle);
    EXPECT_GT(number_dots, (end - first) * 6 / 10);
}

INSTANTIATE_TEST_SUITE_P(Askew, Cards, testing::Values(0, 4, -4, 17, 90, 176));

// In a corner of the glass the card's own edge is cut off, and the photograph's is the longest. It
// is too short to tell 89 degrees from 90.
TEST_F(Cards, whose_edge_is_hidden_count_as_straight)
{
    picture region = make_picture(GREY_TONER, 1000, 640, 8, [](auto x, auto y) {
        return x >= 80 && x < 380 && y >= 120 && y < 460 ? 255 : 0;
    });
    dots view = dots_of_size(region.width, region.rows, region.depth);
    view.data = reinterpret_cast<std::byte *>(region.bytes.data());
    std::uint32_t angle;
    ASSERT_TRUE(find_card_angle(view, angle));
    EXPECT_EQ(angle, 0u);
}

// The dots have twice the resolution.
TEST_F(Cards, that_cannot_be_found_leave_at_most_the_rows_of_half_a_sheet)
{
    picture blank = make_picture(PACKED_RGB, page_width, 1000, 24, [](auto, auto) { return 255; });
    EXPECT_EQ(pass(GEN_PIPP_PIPR_ID_DESKEW_ID, blank, 64, as_card).rows, 2 * blank.rows);
    EXPECT_FALSE(got.page.copied.card_was_found);
    blank.rows = 1;
    blank.bytes.resize(blank.row_bytes());
    EXPECT_EQ(pass(GEN_PIPP_PIPR_ID_DESKEW_ID, blank, 64, as_card).rows, 2 * blank.rows);
    picture text = make_picture(PACKED_RGB, page_width, 1800, 24,
                                [](auto i, auto y) { return i / 90 % 2 && y / 30 % 2 ? 0 : 255; });
    EXPECT_EQ(pass(GEN_PIPP_PIPR_ID_DESKEW_ID, text, 64, as_card).rows, sheet_height / 2);
}

TEST_F(Cards, that_cannot_be_found_lie_whole_on_half_the_sheet)
{
    constexpr int line = 12;
    constexpr int left = 1300, top = 1000, right = left + card_width, bottom = top + card_rows;
    picture outline = make_picture(PACKED_RGB, page_width, page_rows, 24, [](auto i, auto row) {
        int x = static_cast<int>(i / 3), y = static_cast<int>(row);
        bool is_card = x >= left && x < right && y >= top && y < bottom;
        bool is_inside =
            x >= left + line && x < right - line && y >= top + line && y < bottom - line;
        return is_card && !is_inside ? 0 : 255;
    });
    // Half the sheet is smaller than the page: the card would be cut off if it weren't moved.
    constexpr std::uint32_t half_width = 3456, half_rows = 2400;
    picture dots = pass(GEN_PIPP_PIPR_ID_DESKEW_ID, outline, 64, [](PAGE_DATA &page) {
        as_card(page);
        page.nup.sheet_width = half_width;
        page.nup.sheet_height = 2 * half_rows;
    });
    ASSERT_FALSE(got.page.copied.card_was_found);
    ASSERT_EQ(dots.rows, half_rows);
    std::uint32_t shown = 0;
    for (std::uint32_t y = 0; y < dots.rows; ++y) {
        for (std::uint32_t x = 0; x < half_width; ++x)
            shown += dots.at(x, y);
    }
    constexpr std::uint32_t frame = 2 * line * (card_width + card_rows - 2 * line);
    EXPECT_NEAR(shown, 4 * frame, frame / 10);  // four dots for each pixel
}

// Made of 2 bits a pixel, through the two generators that follow each other.
TEST_F(Cards, that_are_halftoned_already_are_found_too)
{
    constexpr int card_left = 900, card_top = 500, dots_a_byte = 4;
    picture side = make_picture(PLANAR_K, page_width, page_rows, 2, [](auto i, auto y) {
        int x = static_cast<int>(i) * dots_a_byte - card_left, row = static_cast<int>(y) - card_top;
        bool is_card = x >= 0 && x < card_width && row >= 0 && row < card_rows;
        return is_card && is_dark_on_card(x, row) ? 0xFF : 0;
    });
    auto as_side = [](PAGE_DATA &page) {
        as_card(page);
        page.nup.id_card_layout = id_card_side;
    };
    picture card = pass(GEN_IDCORRECTION_ID, side, 64, as_side);
    ASSERT_TRUE(got.page.copied.card_was_found);
    EXPECT_NEAR(card.width, card_width, 4);
    EXPECT_NEAR(card.rows, card_rows, 4);

    begin_job(GEN_ID_UP_ID);
    for (int i = 0; i < 2; ++i) {
        begin_page(card, [&](PAGE_DATA &page) {
            as_side(page);
            page.copied.card_was_found = true;
        });
        send_strips(card, 64);
        end_page();
    }
    end_job();
    picture sheet = got.planes[COLOR_BLACK];
    EXPECT_EQ(sheet.rows, sheet_height);
    // The corners of the cards, as calc_id_up_position() places them, and from there into their
    // frames.
    constexpr std::uint32_t left = sheet_width / 2 - 960, top = 100, into_frame = 4;
    constexpr unsigned black = 3;
    EXPECT_EQ(sheet.at(left + into_frame, top + into_frame), black);
    EXPECT_EQ(sheet.at(left + into_frame, sheet_height / 2 + top + into_frame), black);
}

TEST(CardPosition, leaves_room_for_a_whole_second_card)
{
    constexpr std::int32_t standing_card_rows = 2100, a5_rows = 4800;  // 600 dpi
    PAGE_DATA page{};
    page.copied = {.kind = copy_kind_id_card,
                   .id_mode = copy_id_mode_a5,
                   .deskew = true,
                   .card_was_found = true};
    for (bool all_found : {false, true})
        EXPECT_LE(calc_id_card_position(page, 2, all_found).y + standing_card_rows, a5_rows);
}
