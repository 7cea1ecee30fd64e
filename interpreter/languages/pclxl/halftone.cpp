// The choice of halftones, and the settings for colour that a gray printer only checks.
//
// A downloaded dither matrix is rows of threshold bytes, each padded to a multiple of four.
#include "interpreter/graphics/device/state.h"
#include "interpreter/graphics/page/render_state.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/graphics_state.h"
#include "interpreter/languages/pclxl/reader.h"
#include "interpreter/languages/pclxl/state_operators.h"
#include "interpreter/render/surface/geometry.h"

namespace {

using enum XLattr;

constexpr int largest_matrix = 256;

// The highest values of the attributes.
constexpr int highest_lpi = 2, highest_trapping = 3;
constexpr int highest_treatment = 6, highest_object_treatment = 2;

constexpr struct {
    XLattr id;
    PDIobjectType type;
} objects[] = {{TextObjects, PDI_TEXT}, {VectorObjects, PDI_VECTOR}, {RasterObjects, PDI_RASTER}};

int count_object_attributes()
{
    return XLcountAttrs({TextObjects, VectorObjects, RasterObjects});
}

// Calls set(type, value) for each type of object that has an attribute.
void for_each_object(int highest, auto set)
{
    for (auto [id, type] : objects)
        if (XLhasAttr(id))
            set(type, XLgetAttrUbyte(id, highest));
}

// Like for_each_object(), but AllObjectTypes may stand for the three attributes.
void for_all_or_each_object(int highest, auto set)
{
    if (count_object_attributes() != 0) {
        XLcheck(!XLhasAttr(AllObjectTypes), XLerror::IllegalAttributeCombination);
        return for_each_object(highest, set);
    }
    for (auto [id, type] : objects)
        set(type, XLgetAttrUbyte(AllObjectTypes, highest));
}

void ignore(PDIobjectType, int) {}

// Where the screens begin, in pixels of the page bitmap.
PDIipoint get_dither_origin()
{
    PDIipoint origin = XLhasAttr(DitherOrigin) ? XLgetAttrXY(DitherOrigin) : PDIipoint{};
    return XLtoDevicePixel(origin) - pPDIstate->CurrentDevice.origin;
}

PDIipoint get_matrix_size()
{
    XLgetAttrUbyte(DitherMatrixDataType, 0);
    XLrequireEightBits(DitherMatrixDepth);
    PDIipoint size = XLgetAttrUint16XY(DitherMatrixSize);
    for (int side : {size.x, size.y})
        XLcheck(side >= 1 && side <= largest_matrix, XLerror::IllegalAttributeValue);
    return size;
}

// The matrix is turned with the page, and shifted so that it begins at `origin`.
PDIditherMatrix XLreadDitherMatrix(PDIipoint size, PDIipoint origin)
{
    std::array<std::uint8_t, largest_matrix> room;
    std::span row = std::span(room).first((size.x + 3) / 4 * 4);
    PDIipoint turned = PDIturnSize(size, PDI1page.rotation);
    PDIditherMatrix matrix{turned, PDInewArray<std::uint8_t>(size.x * size.y)};

    std::uint32_t length = XLReadDataLength();
    XLcheck(length == row.size() * size.y, XLerror::IllegalDataLength);
    if (!XLcheck(matrix.threshMat != nullptr, XLerror::InsufficientMemory))
        XLskipBytes(length);
    for (int y = 0; y < size.y && !XLfailed() && XLreadBytes(row); ++y)
        for (int x = 0; x < size.x; ++x) {
            PDIipoint to = PDIturnPixel(PDIipoint{x, y}, PDI1page.rotation, turned) + origin;
            // With a threshold of 0, even black would leave the dot white.
            matrix.threshMat[DLfloorMod(to.y, turned.y) * turned.x + DLfloorMod(to.x, turned.x)] =
                std::max<std::uint8_t>(row[x], 1);
        }
    return matrix;
}

void download_matrix()
{
    PDIipoint size = get_matrix_size(), origin = get_dither_origin();
    if (XLfailed())
        return XLskipEmbeddedData();
    PDIditherMatrix matrix = XLreadDitherMatrix(size, origin);
    if (XLfailed())
        return;
    // A downloaded matrix has one threshold for each dot, which suits only pages of one bit.
    if (COLORFORMAT_BPC(pPDIstate->CurrentDevice.deviceColorFormat) != 1) {
        XLgs.halftone = XLdeviceHalftone(origin);
        return;
    }
    int index = PDIXLaddUDD(std::move(matrix));
    if (XLcheck(index != PDI1_NO_ENTRY, XLerror::InsufficientMemory))
        XLgs.halftone = XLuse(XLHalftone(RM_MonoUserHalftone, index, origin));
}

}  // namespace

XLuse<XLHalftone> XLdeviceHalftone(PDIipoint anchor)
{
    bool is_held;
    int index = PDIgetAdjDithMatEntry(RM_PCLGrayHalftone, PDI1page.rotation, anchor, is_held);
    XLHalftone halftone(RM_PCLGrayHalftone, index, anchor);
    if (!is_held)
        halftone.hold();
    return XLuse(halftone);
}

void doSetHalftoneMethod()
{
    bool by_object = count_object_attributes() != 0, by_device = XLhasAttr(DeviceMatrix);
    bool by_matrix = XLcountAttrs({DitherMatrixDataType, DitherMatrixSize, DitherMatrixDepth}) != 0;
    XLcheck(by_object + by_device + by_matrix <= 1, XLerror::IllegalAttributeCombination);
    if (by_matrix || !(by_object || by_device))
        return download_matrix();  // reports MissingAttribute when there is none at all
    if (by_device) {
        XLgetAttrUbyte(DeviceMatrix, 0);
        XLgs.halftone = XLdeviceHalftone(get_dither_origin());
        return;
    }
    for_each_object(highest_lpi, [](PDIobjectType type, int value) {
        PDI1setHalftone(type, PDI_HIGH_LPI + value);
    });
    XLapplyGraphicsState();
}

void doSetAdaptiveHalftoning()
{
    for_all_or_each_object(1, PDI1setAdaptiveHalftoning);
}

void doSetNeutralAxis()
{
    for_all_or_each_object(1, ignore);
}

void doSetColorTreatment()
{
    XLcheck(!XLattributes().empty(), XLerror::MissingAttribute);
    for_each_object(highest_object_treatment, ignore);
    if (XLhasAttr(ColorTreatment))
        XLgetAttrUbyte(ColorTreatment, highest_treatment);
}

void doSetColorTrapping()
{
    PDI1nr.colorTrapping = XLgetAttrUbyte(AllObjectTypes, highest_trapping);
}
