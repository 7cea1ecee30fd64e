/*
 * Keeps the settings that a conversion works from: the spaces, the mode bits and the tables.
 * csInitPCLState() must come first, as it overwrites the whole state. The functions for the PCL
 * source change the shared csPCLState, the others the state they are given. Changes of space add
 * to requestedModes, and csValidateSpaces() makes their classes active once the output is checked
 * too; csNeedsConversion() looks at the active modes only.
 */
#include "interpreter/graphics/color/color_state.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <numeric>

#include "interpreter/graphics/color/color_object.h"
#include "interpreter/runtime/debug/dbg.h"

// csConvertPCLOut() recognizes this state by its address.
csState csPCLState;

namespace {

// Nobody reads the two bits that have no name.
constexpr std::uint32_t initial_modes = 0x80000001 | CS_FORCE_CONVERSION | CS_FROM_DEVICE;
constexpr int usual_transfers = 4;  // the channels that begin with a table

// Under-colour removal applies only to colours near black, and black is generated for dark ones.
constexpr auto underColor = [] {
    // Entries up to 252 stay 0, so lighter colours keep all their ink.
    std::array<std::int16_t, 256> table{};
    table[253] = 55;
    table[254] = 155;
    table[255] = 255;
    return table;
}();

constexpr auto black = [] {
    std::array<std::uint8_t, 256> table{};
    // The values rise in steps of 4, from 3 at 192 to 4 * 63 + 3 = 255 at 255.
    for (int i = 192; i < 256; ++i)
        table[i] = static_cast<std::uint8_t>(4 * (i - 192) + 3);
    return table;
}();

// States point to this table without owning it. It has no reference count, so it must not reach
// CCM_RefCountRemove().
std::array<std::uint8_t, 256> identity = [] {
    std::array<std::uint8_t, 256> table{};
    std::iota(table.begin(), table.end(), std::uint8_t{0});
    return table;
}();

bool fits_channels(std::int32_t space, int channels)
{
    switch (channels) {
    case 1:
        return space == Dev_Gray || space == Dev_MonoK;
    case 3:
        return space == Dev_RGB || space == Dev_HSB || space == Dev_CMY || space == CIE_XYZ;
    case 4:
        return space == Dev_RGBW || space == Dev_CMYK;
    default:
        return channels >= 5 && channels <= 8 && space == Dev_N;
    }
}

}  // namespace

csResult csInitPCLState(csState *pDev)
{
    if (!pDev)
        return CS_REFUSED;
    *pDev = {};
    // csSetPCLSource() doesn't accept this value, so the first source it accepts counts as a
    // change.
    pDev->InCS = Dev_RGB;
    pDev->OutCS = pDev->deviceSpace = Dev_MonoK;
    pDev->outputChannels = 1;
    pDev->underColor = underColor.data();
    pDev->black = black.data();
    std::fill_n(pDev->transfer, usual_transfers, identity.data());
    std::fill(std::begin(pDev->pixel), std::end(pDev->pixel), 0xFFFF);
    pDev->requestedModes = pDev->activeModes = initial_modes;
    return CS_OK;
}

csResult csSetPCLSource(std::int32_t space)
{
    static constexpr std::int32_t sources[] = {PCL_RGB, Dev_MonoK, Dev_Gray, Dev_CMY, PCL_sRGB};
    if (std::find(std::begin(sources), std::end(sources), space) == std::end(sources))
        return CS_REFUSED;
    // An unchanged source returns early and adds no modes.
    if (space == csPCLState.InCS)
        return CS_OK;
    csPCLState.InCS = space;
    // Without a check of the output this can't fail, even if the channels don't fit yet.
    return csValidateSpaces(&csPCLState, 0);
}

csResult csSetPCLSourceCode(int code)
{
    std::int32_t space = csSpaceOfPCLCode(code);
    if (space == csPCLState.InCS)
        return CS_OK;
    // The state still has its previous source after this.
    if (space == PCL_Lab || space == PCL_LC)
        return CS_UNSUPPORTED;
    return csSetPCLSource(space == PCL_ColRGB ? PCL_sRGB : space);
}

csResult csApplyPCLState(csState *pDev)
{
    // The bit must be read before the next line clears it.
    bool spaces_changed = (pDev->changedItems & CS_SPACES_CHANGED) != 0;
    pDev->changedItems = 0;
    return spaces_changed ? csValidateSpaces(pDev, 1) : CS_OK;
}

csResult csValidateSpaces(csState *pDev, int checkOutput)
{
    constexpr std::uint32_t classes = 0xF0000;  // CS_FROM_DEVICE and the next three bits
    // Bits are only added, so the classes of earlier spaces remain set. A source that isn't
    // calibrated counts as a device's, whatever the output is.
    if (!csIsCalibrated(pDev->InCS))
        pDev->requestedModes |= CS_FROM_DEVICE;
    else if (csIsCalibrated(pDev->OutCS))
        pDev->requestedModes |= CS_BETWEEN_CALIBRATED;
    else
        pDev->requestedModes |= CS_CALIBRATED_TO_DEVICE;
    if (!checkOutput)
        return CS_OK;
    // Only the four class bits are passed on. A request such as CS_BLACK_GENERATION doesn't become
    // active here.
    pDev->activeModes |= pDev->requestedModes & classes;
    return fits_channels(pDev->OutCS, pDev->outputChannels) ? CS_OK : CS_UNSUPPORTED;
}

csResult csSetOutputSpace(csState *pDev, std::int32_t outCS, int check)
{
    DBGassert(!check || outCS == pDev->InCS);
    int channels = csOutputChannels(outCS);
    // The refusal comes before any change, so OutCS and outputChannels stay a matching pair.
    // csConvertPCLOut() computes the size of its output from the latter.
    if (channels == 0)
        return CS_UNSUPPORTED;
    pDev->OutCS = outCS;
    pDev->outputChannels = static_cast<std::uint8_t>(channels);
    return CS_OK;
}

csResult csSetDeviceSpace(csState *pDev, std::int32_t space)
{
    if (space != Dev_Gray && space != Dev_RGB && space != Dev_CMYK)
        return CS_REFUSED;
    pDev->deviceSpace = space;
    return CS_OK;
}

std::uint32_t csNeedsConversion(const csState *pDev)
{
    // This precedes the look at CS_FORCE_CONVERSION, which therefore can't force a conversion
    // between equal calibrated spaces. It does force one between equal device spaces.
    if (pDev->InCS == pDev->OutCS && csIsCalibrated(pDev->InCS))
        return 0;
    constexpr std::uint32_t spaces_differ = 0x1;  // only in the result
    std::uint32_t modes = pDev->activeModes & CS_FORCE_CONVERSION;
    if (pDev->InCS != pDev->OutCS)
        modes |= spaces_differ;
    // Different spaces already make the result nonzero; this bit only tells the caller that black
    // is to be generated.
    if (pDev->InCS == Dev_RGB && pDev->OutCS == Dev_CMYK)
        modes |= pDev->activeModes & CS_BLACK_GENERATION;
    return modes;
}

csResult csSetTransfer(int channel, csState *pDev, int mode)
{
    // One more than usual_transfers: channel 4 begins without a table, and csReleaseTransfers()
    // leaves it alone.
    constexpr int last_channel = 4;
    if (!pDev || channel < 0 || channel > last_channel || (mode != 0 && mode != 255))
        return CS_REFUSED;
    // Mode 0 leaves the channel without a table, and 255 gives it the one that changes nothing.
    pDev->transfer[channel] = mode == 0 ? nullptr : identity.data();
    return CS_OK;
}

csResult csReleaseTransfers(csState *pDev)
{
    for (int channel = 0; channel < usual_transfers; ++channel) {
        // Each channel has its own bit, counted up from CS_TRANSFER_CHANGED. Channels without it
        // keep their tables.
        if ((pDev->changedItems & CS_TRANSFER_CHANGED << channel) == 0)
            continue;
        // CCM_RefCountRemove() may clear only this copy of the pointer, so the state's own is
        // cleared below in any case.
        void *table = pDev->transfer[channel];
        if (table && table != identity.data())
            CCM_RefCountRemove(&table);
        pDev->transfer[channel] = nullptr;
    }
    // This also drops CS_SPACES_CHANGED, so csApplyPCLState() has to run before if the spaces have
    // changed.
    pDev->changedItems = 0;
    return CS_OK;
}

// Only the active modes change. A class bit removed here comes back with the next checked
// csValidateSpaces() if it is still requested.
void csQueryDeviceColors(csState *pDev, int set, std::uint32_t bits)
{
    DBGassert(pDev);
    if (set)
        pDev->activeModes |= bits;
    else
        pDev->activeModes &= ~bits;
}
