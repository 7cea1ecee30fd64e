/*
 * Keeps two tables of threshold matrices, one for user-defined halftones and one for the gray cell
 * as adjusted to a page, and counts the uses of their entries. An entry whose count falls to zero
 * stays in its table, where it can be found again, until a full table or a call to free unused
 * entries removes it. Functions that take, free or adjust entries also advance a common generation
 * number.
 */
#include "interpreter/graphics/pattern/dither.h"

#include <cstdlib>

#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/pattern/clustered_dot.h"

PDItable<uddp, 128, 128> pUDDP_table;
PDItable<ADJ_DITH_MATRIX, 4, 4> pAdjDithMat_table;

namespace {

constexpr std::uint32_t trace_tables = 0x100;

// Advanced even when a call turns out to change nothing, and by two when PDI1_next_uddp() has to
// free entries first. Only whether it differs has a meaning.
std::uint32_t generation;

// A copy of the thresholds in which pixel p lies at place(p). It has none without memory.
PDIditherMatrix rearranged(const std::uint8_t *from, PDIipoint size, PDIipoint new_size, auto place)
{
    // The new size must have the same area as the old one, and place() must send no two pixels to
    // the same place.
    PDIditherMatrix copy{new_size, PDInewArray<std::uint8_t>(std::size_t(size.x) * size.y)};
    if (!copy.threshMat) {
        DBGwarn(DBGPDI1, "PDIadjustDitherMatrix: No memory to adjust dither origin.\n");
        return copy;
    }
    for (int y = 0; y < size.y; ++y)
        for (int x = 0; x < size.x; ++x) {
            PDIipoint to = place(PDIipoint{x, y});
            copy.threshMat[to.y * new_size.x + to.x] = *from++;
        }
    return copy;
}

void shift_matrix(PDIditherMatrix &matrix, PDIipoint origin)
{
    if (origin == PDIipoint{} || !matrix.threshMat)
        return;
    // Pixels pushed out at one side come in at the other: with a width of 16 and an origin of 5,
    // column 14 goes to (14 + 5) % 16 = 3. Without memory the matrix stays unshifted.
    PDIipoint size = matrix.size;
    PDIditherMatrix shifted = rearranged(matrix.threshMat.get(), size, size, [&](PDIipoint p) {
        return PDIipoint{(p.x + std::abs(origin.x)) % size.x, (p.y + std::abs(origin.y)) % size.y};
    });
    if (shifted.threshMat)
        matrix = std::move(shifted);
}

void turn_gray_cell(ADJ_DITH_MATRIX &entry, PDIrotation rotation)
{
    if (rotation == RotNone)
        return;
    // The built-in cell is shared, so the turned one is a copy that the entry owns. Unturned, or
    // without memory, the entry has no thresholds of its own.
    PDIcell cell = PDI1builtinScreen(SCREEN_GRAY, entry.depth);
    PDIipoint size{cell.size, cell.size};
    entry.matrix = rearranged(cell.thresholds, size, size,
                              [&](PDIipoint p) { return PDIturnPixel(p, rotation, size); });
}

void count_use(int method, int dindex, int change)
{
    if (dindex == PDI1_NO_ENTRY || !(PDIisUserHalftone(method) || method == RM_PCLGrayHalftone))
        return;
    std::int32_t &uses = PDIisUserHalftone(method) ? pUDDP_table[dindex].usecount
                                                   : pAdjDithMat_table[dindex].usecount;
    // A release at zero is ignored, so the next hold still brings the count to 1.
    uses = std::max(uses + change, 0);
    DBGprint(DBGPCLXL, trace_tables, "dither entry %d of method %d has %d uses\n", dindex, method,
             uses);
}

}  // namespace

bool PDI1setupUDDTable()
{
    return pUDDP_table.create();
}

void PDI1freeUDDTable()
{
    pUDDP_table.destroy();
}

int PDI1_next_uddp()
{
    ++generation;
    // Unused entries are given up before the table has to grow.
    if (pUDDP_table.findFree() == PDI1_NO_ENTRY)
        PDI1releaseUDDMatrices(false);
    int index = pUDDP_table.take();
    if (index == PDI1_NO_ENTRY)
        DBGwarn(DBGPDI1, "PDI1_next_uddp: cannot expand uddp table!\n");
    else
        pUDDP_table[index] = {};
    return index;
}

int PDI1releaseUDDMatrices(bool all)
{
    ++generation;
    // The current halftone must not refer to an entry that is about to be freed.
    if (all)
        PDI1.udditherID = PDI1_NO_ENTRY;
    return pUDDP_table.freeIf([&](const uddp &entry) {
        // Without `all`, the current halftone is kept even when its count is zero.
        return all || (entry.usecount == 0 && &entry - pUDDP_table.begin() != PDI1.udditherID);
    });
}

int PDIXLaddUDD(PDIditherMatrix matrix)
{
    int index = PDI1_next_uddp();
    // The entry starts with the caller's use, so it isn't freed as unused before
    // PDIXLreleaseDither(). If no entry is to be had, the matrix goes away with the parameter.
    if (index != PDI1_NO_ENTRY)
        pUDDP_table[index] = {.usecount = 1, .num_planes = 1, .thresh = {std::move(matrix)}};
    return index;
}

bool PDIsetupAdjDithMatTable()
{
    return pAdjDithMat_table.create();
}

void PDIfreeAdjDithMatTable()
{
    pAdjDithMat_table.destroy();
}

int PDIfreeAdjDithMatEntries(bool all)
{
    ++generation;
    return pAdjDithMat_table.freeIf(
        [&](const ADJ_DITH_MATRIX &entry) { return all || entry.usecount == 0; });
}

int PDIgetAdjDithMatEntry(int method, PDIrotation rotation, PDIipoint anchor, bool &created)
{
    created = false;
    int depth = COLORFORMAT_BPC(pPDIstate->CurrentDevice.deviceColorFormat);
    // All four values have to match, since the thresholds depend on the depth too. An entry found
    // here keeps its count, while a new one starts at 1; `created` tells the caller which it was.
    int index = pAdjDithMat_table.find([&](const ADJ_DITH_MATRIX &entry) {
        return entry.method == method && entry.rotation == rotation && entry.anchor == anchor &&
               entry.depth == depth;
    });
    if (index != PDI1_NO_ENTRY)
        return index;

    if (pAdjDithMat_table.findFree() == PDI1_NO_ENTRY)
        PDIfreeAdjDithMatEntries(false);
    index = pAdjDithMat_table.take();
    if (index == PDI1_NO_ENTRY) {
        DBGwarn(DBGPCLXL, "PDIgetAdjDithMatEntry: cannot expand AdjDithMat table!\n");
        return index;
    }
    pAdjDithMat_table[index] = {.usecount = 1,
                                .anchor = anchor,
                                .rotation = rotation,
                                .method = static_cast<std::uint8_t>(method),
                                .depth = depth};
    // Comes after the entry is filled in, because turning the gray cell reads the entry's depth.
    PDIadjustDitherMatrix(method, index, rotation, anchor);
    created = true;
    return index;
}

void PDIadjustDitherMatrix(int method, int index, PDIrotation rotation, PDIipoint origin)
{
    DBGassert(COLORFORMAT_SCREENED(pPDIstate->CurrentDevice.deviceColorFormat));
    // Lasts to the end of the function: both helpers hold a reference into a table while they
    // allocate memory.
    PDItablesBusy busy;
    ++generation;
    if (PDIisUserHalftone(method)) {
        // Shifts the stored matrix from where it lies now, so two calls with an origin of (5, 0)
        // move it by 10. Only the first plane is shifted.
        shift_matrix(pUDDP_table[index].thresh[0], origin);
    } else if (method == RM_PCLGrayHalftone) {
        turn_gray_cell(pAdjDithMat_table[index], rotation);
    } else {
        DBGwarn(DBGPDI1, "PDI1adjustDitherMatrix(%d)\n", method);
        DBGstop();
    }
}

void PDIXLholdDither(int method, int dindex)
{
    count_use(method, dindex, 1);
}

void PDIXLreleaseDither(int method, int dindex)
{
    count_use(method, dindex, -1);
}

std::uint32_t PDI1ditherGeneration()
{
    return generation;
}
