#include "interpreter/output/drivers/render_model.h"

#include <cstring>

#include "interpreter/runtime/debug/dbg.h"

namespace {

using namespace OMrenderModel;

// clang-format off
constexpr renderModel renderModelTable[] = {
    {1, G1, 0x0, "g1", "Monochrome (Bitonal Gray) Model"},
    {2, G2, 0x41, "g2", "2-bit Contone Gray Model"},
    {3, NONE, 0xc3, "g4", "4-bit Contone Gray Model"},
    {4, NONE, 0x1c7, "g8", "8-bit Contone Gray Model"},
    {5, NONE, 0x20000, "cmy1p", "Bitonal CMY Planar Model"},
    {6, NONE, 0x20041, "cmy2p", "2-bit Contone CMY Planar Model"},
    {7, NONE, 0x200c3, "cmy4p", "4-bit Contone CMY Planar Model"},
    {8, NONE, 0x201c7, "cmy8p", "8-bit Contone CMY Planar Model"},
    {9, NONE, 0x30000, "cmyk1p", "Bitonal CMYK Planar Model"},
    {10, NONE, 0x30041, "cmyk2p", "2-bit Contone CMYK Planar Model"},
    {11, NONE, 0x300c3, "cmyk4p", "4-bit Contone CMYK Planar Model"},
    {12, NONE, 0x301c7, "cmyk8p", "8-bit Contone CMYK Planar Model"},
    {13, NONE, 0x22000, "rgb1p", "Bitonal RGB Planar Model"},
    {14, NONE, 0x22041, "rgb2p", "2-bit Contone RGB Planar Model"},
    {15, NONE, 0x220c3, "rgb4p", "4-bit Contone RGB Planar Model"},
    {16, NONE, 0x221c7, "rgb8p", "8-bit Contone RGB Planar Model"},
    {17, NONE, 0x20000, "cmy1b", "Bitonal CMY Planar By Band Model"},
    {18, NONE, 0x20041, "cmy2b", "2-bit Contone CMY Planar By Band Model"},
    {19, NONE, 0x200c3, "cmy4b", "4-bit Contone CMY Planar By Band Model"},
    {20, NONE, 0x201c7, "cmy8b", "8-bit Contone CMY Planar By Band Model"},
    {21, NONE, 0x30000, "cmyk1b", "Bitonal CMYK Planar By Band Model"},
    {22, NONE, 0x30041, "cmyk2b", "2-bit Contone CMYK Planar By Band Model"},
    {23, NONE, 0x300c3, "cmyk4b", "4-bit Contone CMYK Planar By Band Model"},
    {24, NONE, 0x301c7, "cmyk8b", "8-bit Contone CMYK Planar By Band Model"},
    {25, NONE, 0x22000, "rgb1b", "Bitonal RGB By Band Model"},
    {26, NONE, 0x22041, "rgb2b", "2-bit Contone RGB By Band Model"},
    {27, NONE, 0x220c3, "rgb4b", "4-bit Contone RGB By Band Model"},
    {28, NONE, 0x221c7, "rgb8b", "8-bit Contone RGB By Band Model"},
    {29, NONE, 0x247c7, "cmy8i", "8-bit Contone CMY Interleaved Model"},
    {30, NONE, 0x347c7, "cmyk8i", "8-bit Contone CMYK Interleaved Model"},
    {31, NONE, 0x267c7, "rgb8i", "8-bit Contone RGB Interleaved Model"},
    {},
};
// clang-format on

bool is_usable(const renderModel &model)
{
    return model.option != RENDER_NONE;
}

int planes_of(const renderModel &model)
{
    return static_cast<int>(model.format >> 16 & 15) + 1;
}

bool matches(const renderModel &model, int planesKey, int bitsPerPixel, int interleaved)
{
    int key = (model.format & RENDER_ADDITIVE ? 0 : 8) + planes_of(model);
    int bits = static_cast<int>(model.format & 63) + 1;
    bool is_interleaved = (model.format & RENDER_INTERLEAVED) != 0;
    return key == planesKey && (bitsPerPixel == 0 || bits == bitsPerPixel) &&
           (interleaved < 0 || is_interleaved == (interleaved != 0));
}

}  // namespace

const renderModel *renderModelTableGet()
{
    return renderModelTable;
}

const renderModel *renderModelFindByName(const char *name)
{
    for (const renderModel *model = renderModelTable; model->value; ++model)
        if (is_usable(*model) && std::strcmp(model->name, name) == 0)
            return model;
    return nullptr;
}

const renderModel *renderModelFind(int planesKey, int bitsPerPixel, int interleaved)
{
    for (const renderModel *model = renderModelTable; model->value; ++model)
        if (is_usable(*model) && matches(*model, planesKey, bitsPerPixel, interleaved))
            return model;
    return nullptr;
}

const renderModel *renderModelLookup(int om_code)
{
    DBGassert(om_code != RENDER_NONE);
    for (const renderModel *model = renderModelTable; model->value; ++model)
        if (model->option == om_code)
            return model;
    BIOSprintf("System error: could not find render model.\n");
    DBGstop();
}
