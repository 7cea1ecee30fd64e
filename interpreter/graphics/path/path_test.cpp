/*
 * Builds paths on a test page and compares them with what is expected, mostly as text. The tests
 * get the state from with_path() and call the path functions on it; spelled() then reads the
 * current path back, in device space. The last two tests look at the arrays beneath: saved paths,
 * growth, shrinking and borrowed spaces.
 */
#include "interpreter/graphics/path/path.h"

#include <cfloat>
#include <cmath>
#include <sstream>

#include "interpreter/graphics/device/device_fixture.h"
#include "interpreter/graphics/path/path_copy.h"

namespace {

// "M0,0 L1,2 Z0,0"; pseudo segments are in lower case.
std::string spelled()
{
    std::ostringstream text;
    for (pathSegment segment : pathGetDescriptor(pPDIstate)) {
        // Closing is asked first, so a closing segment is spelled Z whatever its kind.
        char letter = segment.closes()                 ? 'Z'
                      : segment.kind() == PATH_MOVETO  ? 'M'
                      : segment.kind() == PATH_CURVETO ? 'C'
                                                       : 'L';
        text << (text.tellp() ? " " : "") << char(segment.pseudo() ? std::tolower(letter) : letter);
        for (const PDIpoint &point : segment.points)
            text << (&point == segment.points.data() ? "" : ";") << point.x << "," << point.y;
    }
    return text.str();
}

void with_path(void (*test)(PDIstate *))
{
    draw_pages(PDI_PCLXL, [&] { test(pPDIstate); });
}

void add_lines(PDIstate *state, int count)
{
    for (int i = 0; i < count; ++i)
        ASSERT_EQ(pathLineToDevice(state, {float(i), 1}), PDI_OK);
}

int capacity(const PDIstate *state)
{
    return state->path.slots[state->path.CurrentPath.slot].capacity;
}

TEST(Path, merges_moves_and_closes_once)
{
    with_path([](PDIstate *state) {
        EXPECT_EQ(pathLineToDevice(state, {1, 1}), PDI_NOCURPT);
        pathMoveTo(state, {5, 5});
        // Moves in a row replace each other: 5 + 1 + 1 leaves the single M7,5.
        pathRelativeMoveDevice(state, {1, 0});
        pathRelativeMoveDevice(state, {1, 0});
        // User coordinates are doubled from here on: the curve's end, (2, 2) from (7, 5), comes
        // out at (11, 9).
        ctmScale(state, 2, 2);
        pathRelativeCurveTo(state, {1, 0}, {2, 1}, {2, 2});
        pathClose(state);
        pathClose(state);
        pathLineToUser(state, {0, 1});
        pathLineTo(state, {50, 50});
        EXPECT_EQ(spelled(), "M7,5 C9,5;11,7;11,9 Z7,5 L0,2 M100,100");
        // The move to (100, 100) at the end draws nothing, so it stays out of the box.
        EXPECT_EQ(pathBounds(state).box, (PDIbox{0, 2, 11, 9}));
    });
}

TEST(Path, takes_pen_up_movements_as_pseudo_lines)
{
    with_path([](PDIstate *state) {
        PDIsetPenFlags(state, PATH_PSEUDO);
        pathLineTo(state, {1, 1});
        pathLineTo(state, {2, 2});
        PDIsetPenFlags(state, 0);
        // The pen goes down at (2, 2), where the pseudo line ended, so closing returns there and
        // not to (1, 1). An end at 2.03 is near enough to count as the start.
        pathLineToUser(state, {9, 2});
        pathLineToUser(state, {2.03f, 2});
        EXPECT_TRUE(pathEndsAtSubPathStart(state));
        pathClose(state);
        EXPECT_EQ(spelled(), "M1,1 l2,2 L9,2 L2.03,2 Z2,2");
    });
}

TEST(Path, refuses_coordinates_that_are_not_finite)
{
    with_path([](PDIstate *state) {
        pathMoveTo(state, {1, 1});
        // FLT_MAX is finite but refused as well. A refused call must leave the path as it was.
        for (float bad : {FLT_MAX, -INFINITY, NAN}) {
            EXPECT_EQ(pathMoveTo(state, {bad, 0}), PDI_OVERFLOW);
            EXPECT_EQ(pathLineToDevice(state, {0, bad}), PDI_OVERFLOW);
            EXPECT_EQ(pathCurveTo(state, {}, {bad, 0}, {}), PDI_OVERFLOW);
        }
        EXPECT_EQ(spelled(), "M1,1");
    });
}

TEST(Path, is_reversed_sub_path_by_sub_path)
{
    with_path([](PDIstate *state) {
        pathMoveTo(state, {0, 0});
        pathLineToDevice(state, {10, 0});
        pathLineToDevice(state, {10, 10});
        pathClose(state);
        pathMoveTo(state, {20, 0});
        pathCurveToDevice(state, {21, 1}, {22, 2}, {23, 3});
        // A move with nothing after it is dropped. The others come out last sub-path first: the
        // curve swaps its control points, and the closed one begins at its last point, (10, 10),
        // and stays closed.
        pathMoveTo(state, {99, 99});
        EXPECT_EQ(pathReverse(state), PDI_OK);
        EXPECT_EQ(spelled(), "M23,3 C22,2;21,1;20,0 M10,10 L10,0 L0,0 Z10,10");
    });
}

TEST(PathSpace, keeps_saved_paths_while_it_grows_and_shrinks)
{
    with_path([](PDIstate *state) {
        pathAddBox(state, {1, 2, 3, 4});
        std::string before = spelled();
        savedPath saved = pathSave(state);
        // Changes the last point of the path just saved, so restoring has to put that point back
        // too.
        pathSetCurrentPoint(state, {-1, -1});

        pathReset(state);
        pathMoveTo(state, {});
        // With the move these are 1051 points on top of the saved box, so one growth step is
        // enough.
        add_lines(state, 1050);
        EXPECT_EQ(capacity(state), 1100);  // 1000 points at first, and steps of 100
        pathReset(state);
        {
            pathBusy busy{state};
            EXPECT_FALSE(PDIshrinkpath(state, PATH_KEEP_NOTHING));
        }
        EXPECT_TRUE(PDIshrinkpath(state, PATH_KEEP_NOTHING));
        EXPECT_EQ(capacity(state), 1000);

        pathRestore(state, saved);
        EXPECT_EQ(spelled(), before);
    });
}

TEST(PathSpace, lends_a_space_of_its_own_and_takes_it_back)
{
    with_path([](PDIstate *state) {
        pathMoveTo(state, {7, 7});
        for (int round = 0; round < 10; ++round) {  // there are 5 spaces
            pathScratch scratch{state};
            // The outer path occupies one space, so if the scratch paths kept theirs, the fifth
            // round would find none.
            ASSERT_EQ(scratch.useNewSpace(2), PDI_OK);
            pathMoveTo(state, {});
            add_lines(state, 300);
            pathSetFlags(state, PATH_NO_COPY);
            pathCopyRecord copy;
            EXPECT_EQ(pathCopy(state, copy), PDI_INVALIDACCESS);
        }
        EXPECT_EQ(spelled(), "M7,7");
    });
}

}  // namespace
