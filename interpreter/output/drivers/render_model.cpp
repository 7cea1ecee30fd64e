/*
 * Keeps a constant table of the ways to store a page's pixels, and finds entries by switch name,
 * by color format or by option value. The table lists more models than this printer offers. The
 * searches by name and by format pass over the others, while the search by option value refuses
 * the mark that they carry. Each search runs from the top to the entry whose value is 0 and
 * returns a pointer into the table, so callers own nothing and results stay valid.
 */
#include "interpreter/output/drivers/render_model.h"

#include <cstring>

#include "interpreter/runtime/debug/dbg.h"

namespace {

using OMrenderModel::G1, OMrenderModel::G2;

constexpr DLcolorFormat additive = COLORFORMAT_ADDITIVE;
constexpr DLcolorFormat interleaved = COLORFORMAT_INTERLEAVED;

// This printer has only the first two models. RENDER_NONE marks the others, which can't be chosen.
// clang-format off
constexpr renderModel renderModelTable[] = {
    {1, G1, colorFormat(1, 1), "g1", "Monochrome (Bitonal Gray) Model"},
    {2, G2, colorFormat(1, 2), "g2", "2-bit Contone Gray Model"},
    {3, RENDER_NONE, colorFormat(1, 4), "g4", "4-bit Contone Gray Model"},
    {4, RENDER_NONE, colorFormat(1, 8), "g8", "8-bit Contone Gray Model"},
    {5, RENDER_NONE, colorFormat(3, 1), "cmy1p", "Bitonal CMY Planar Model"},
    {6, RENDER_NONE, colorFormat(3, 2), "cmy2p", "2-bit Contone CMY Planar Model"},
    {7, RENDER_NONE, colorFormat(3, 4), "cmy4p", "4-bit Contone CMY Planar Model"},
    {8, RENDER_NONE, colorFormat(3, 8), "cmy8p", "8-bit Contone CMY Planar Model"},
    {9, RENDER_NONE, colorFormat(4, 1), "cmyk1p", "Bitonal CMYK Planar Model"},
    {10, RENDER_NONE, colorFormat(4, 2), "cmyk2p", "2-bit Contone CMYK Planar Model"},
    {11, RENDER_NONE, colorFormat(4, 4), "cmyk4p", "4-bit Contone CMYK Planar Model"},
    {12, RENDER_NONE, colorFormat(4, 8), "cmyk8p", "8-bit Contone CMYK Planar Model"},
    {13, RENDER_NONE, colorFormat(3, 1, additive), "rgb1p", "Bitonal RGB Planar Model"},
    {14, RENDER_NONE, colorFormat(3, 2, additive), "rgb2p", "2-bit Contone RGB Planar Model"},
    {15, RENDER_NONE, colorFormat(3, 4, additive), "rgb4p", "4-bit Contone RGB Planar Model"},
    {16, RENDER_NONE, colorFormat(3, 8, additive), "rgb8p", "8-bit Contone RGB Planar Model"},
    {17, RENDER_NONE, colorFormat(3, 1), "cmy1b", "Bitonal CMY Planar By Band Model"},
    {18, RENDER_NONE, colorFormat(3, 2), "cmy2b", "2-bit Contone CMY Planar By Band Model"},
    {19, RENDER_NONE, colorFormat(3, 4), "cmy4b", "4-bit Contone CMY Planar By Band Model"},
    {20, RENDER_NONE, colorFormat(3, 8), "cmy8b", "8-bit Contone CMY Planar By Band Model"},
    {21, RENDER_NONE, colorFormat(4, 1), "cmyk1b", "Bitonal CMYK Planar By Band Model"},
    {22, RENDER_NONE, colorFormat(4, 2), "cmyk2b", "2-bit Contone CMYK Planar By Band Model"},
    {23, RENDER_NONE, colorFormat(4, 4), "cmyk4b", "4-bit Contone CMYK Planar By Band Model"},
    {24, RENDER_NONE, colorFormat(4, 8), "cmyk8b", "8-bit Contone CMYK Planar By Band Model"},
    {25, RENDER_NONE, colorFormat(3, 1, additive), "rgb1b", "Bitonal RGB By Band Model"},
    {26, RENDER_NONE, colorFormat(3, 2, additive), "rgb2b", "2-bit Contone RGB By Band Model"},
    {27, RENDER_NONE, colorFormat(3, 4, additive), "rgb4b", "4-bit Contone RGB By Band Model"},
    {28, RENDER_NONE, colorFormat(3, 8, additive), "rgb8b", "8-bit Contone RGB By Band Model"},
    {29, RENDER_NONE, colorFormat(3, 8, interleaved, 32), "cmy8i",
     "8-bit Contone CMY Interleaved Model"},
    {30, RENDER_NONE, colorFormat(4, 8, interleaved, 32), "cmyk8i",
     "8-bit Contone CMYK Interleaved Model"},
    {31, RENDER_NONE, colorFormat(3, 8, additive | interleaved, 32), "rgb8i",
     "8-bit Contone RGB Interleaved Model"},
    {},
};
// clang-format on

bool is_usable(const renderModel &model)
{
    // Making another model available takes an option value of its own in its row, and no change to
    // the searches.
    return model.option != RENDER_NONE;
}

// Color space must always agree, while depth and layout can be left open. The wildcard for depth
// is 0, which no format in the table has, and the one for layout is -1, because 0 already means
// planar. Other layout values count as true or false, so 2 asks for interleaved just as 1 does.
bool matches(DLcolorFormat format, DLcolorSpace colorSpace, int bitsPerPixel, int isInterleaved)
{
    return COLORFORMAT_COLORSPACE(format) == colorSpace &&
           (bitsPerPixel == RENDER_ANY_DEPTH || COLORFORMAT_BPC(format) == bitsPerPixel) &&
           (isInterleaved == RENDER_ANY_LAYOUT ||
            IS_COLORFORMAT_INTERLEAVED(format) == (isInterleaved != 0));
}

}  // namespace

// Hands out all rows, those that can't be chosen too. A caller has to check `option` itself and
// stop at the row whose `value` is 0.
const renderModel *renderModelTableGet()
{
    return renderModelTable;
}

const renderModel *renderModelFindByName(const char *name)
{
    // The name must match exactly, in upper and lower case too. "g4" has a row but yields null,
    // since that row is marked RENDER_NONE.
    for (const renderModel *model = renderModelTable; model->value; ++model)
        if (is_usable(*model) && std::strcmp(model->name, name) == 0)
            return model;
    return nullptr;
}

const renderModel *renderModelFind(DLcolorSpace colorSpace, int bitsPerPixel, int isInterleaved)
{
    // Rows are tried in order, so the order is the preference: COLORSPACE_K with any depth gives
    // "g1", and with depth 2 it gives "g2". COLORSPACE_RGB gives null, as its rows are all marked.
    for (const renderModel *model = renderModelTable; model->value; ++model)
        if (is_usable(*model) && matches(model->format, colorSpace, bitsPerPixel, isInterleaved))
            return model;
    return nullptr;
}

const renderModel *renderModelLookup(int om_code)
{
    // Many rows carry RENDER_NONE. Without this check the search would return the first of them,
    // "g4", as if it could be chosen.
    DBGassert(om_code != RENDER_NONE);
    for (const renderModel *model = renderModelTable; model->value; ++model)
        if (model->option == om_code)
            return model;
    // Reached by a value that no row has, such as 5. There is no null result here, unlike in the
    // two searches above, so callers needn't test for one.
    BIOSprintf("System error: could not find render model.\n");
    DBGstop();
}
