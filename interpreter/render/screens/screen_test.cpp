#include "interpreter/render/screens/screen.h"

#include "interpreter/render/testing/render_fixture.h"

namespace {

class Screens : public render_test {
protected:
    // The lowest grey levels that give the pixel values 1, 2 and so on.
    static std::vector<int> switch_levels(const RefPtr<DLScreen> &screen)
    {
        std::vector<int> levels;
        for (int grey = 0; grey < 256; ++grey) {
            std::uint32_t word;
            screen->flatSpan(grey, &word, 0, 0, 1);
            std::uint32_t pixel = word >> (32 - screen->depth());  // the leftmost
            EXPECT_GE(pixel, levels.size()) << "a darker grey has given less ink";
            while (levels.size() < pixel)
                levels.push_back(grey);
        }
        return levels;
    }

    // Thresholds. Most screens below have one position: a width and height of 1, and no shift.
    const std::uint8_t cell[4] = {10, 20, 30, 255};
};

TEST_F(Screens, switch_their_pixels_on_at_the_levels_of_their_kind)
{
    using testing::ElementsAre;
    // By the formulas in screen.h. The built-in table has its steps at the entries 1, 16 and 32.
    const std::uint8_t zero = 0;
    EXPECT_THAT(switch_levels(DLScreenScaledCreate(space, 1, 1, 0, cell)), ElementsAre(246));
    EXPECT_THAT(switch_levels(DLScreenScaledCreate(space, 1, 1, 0, &zero)), ElementsAre(255));
    EXPECT_THAT(switch_levels(DLScreenMultiLevelCreate(space, 1, 1, 0, cell, 3)),
                ElementsAre(11, 21, 31));
    EXPECT_THAT(switch_levels(DLScreenMultiLevelCreate(space, 1, 1, 0, cell + 1, 3)),
                ElementsAre(21, 31, 255));
    EXPECT_THAT(switch_levels(DLScreenDiffLUTCreate(space, 1, 1, 0, cell + 3, 2, nullptr)),
                ElementsAre(1, 16, 32));
}

TEST_F(Screens, are_equal_by_their_own_copy_of_the_thresholds)
{
    std::uint8_t changing[] = {10, 20, 30};
    RefPtr<DLScreen> first = DLScreenMultiLevelCreate(space, 1, 1, 0, changing, 3);
    changing[2] = 31;
    EXPECT_EQ(first->compare(*DLScreenMultiLevelCreate(space, 1, 1, 0, cell, 3)), 0);
    EXPECT_EQ(first->compare(*DLScreenMultiLevelCreate(space, 1, 1, 0, changing, 3)), 1);
    EXPECT_EQ(first->compare(*DLScreenScaledCreate(space, 1, 1, 0, cell)), 1);
}

TEST_F(Screens, share_a_tile_between_levels_that_give_the_same_pixels)
{
    // Its pixels switch on at the levels 226, 236 and 246.
    RefPtr<DLScreen> screen = DLScreenScaledCreate(space, 3, 1, 0, cell);
    DLTileCache &cache = *screen->getTileCache(1, true);
    EXPECT_EQ(cache.getTile(*screen, 226), cache.getTile(*screen, 235));
    EXPECT_NE(cache.getTile(*screen, 235), cache.getTile(*screen, 236));
    EXPECT_EQ(screen->getTileCache(2, true), nullptr);
}

TEST_F(Screens, give_up_their_least_recently_used_tiles_but_none_in_use)
{
    RefPtr<DLScreen> screen = DLScreenMultiLevelCreate(space, 1, 1, 0, cell, 3);
    DLTileCache &cache = *screen->getTileCache(2, true);
    // The levels 1 to 5 are all white here, but only scaled screens share tiles between levels.
    RefPtr<DLTile> in_use = cache.getTile(*screen, 1);
    for (int grey : {2, 3, 4, 5, 2, 4})
        cache.getTile(*screen, grey);
    EXPECT_EQ(DLScreenReclaimTiles(DLTILES_HALF), 2 * in_use->bytes());

    bitfieldFailRequests(0, 1000);
    std::vector<int> kept;
    for (int grey = 1; grey <= 5; ++grey)
        if (cache.getTile(*screen, grey))
            kept.push_back(grey);
    bitfieldStopFailing();
    EXPECT_THAT(kept, testing::ElementsAre(1, 2, 4));
    EXPECT_EQ(DLScreenReclaimTiles(DLTILES_ALL), 2 * in_use->bytes());
}

}  // namespace
