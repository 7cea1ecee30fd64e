#include "interpreter/graphics/color/color_state.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <numeric>

#include "interpreter/graphics/color/color_object.h"
#include "interpreter/runtime/debug/dbg.h"

csState csPCLState;

namespace {

// Nobody reads the two bits that have no name.
constexpr std::uint32_t initial_modes = 0x80000001 | CS_FORCE_CONVERSION | CS_FROM_DEVICE;
constexpr int changeable_transfers = 4;

// Under-colour removal applies only to colours near black.
constexpr auto underColor = [] {
    std::array<std::int16_t, 256> table{};
    table[253] = 55;
    table[254] = 155;
    table[255] = 255;
    return table;
}();

constexpr auto black = [] {
    std::array<std::uint8_t, 256> table{};
    for (int i = 192; i < 256; ++i)
        table[i] = static_cast<std::uint8_t>(4 * (i - 192) + 3);
    return table;
}();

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

int csInitPCLState(csState *pDev)
{
    if (!pDev)
        return 1;
    *pDev = {};
    pDev->InCS = Dev_RGB;
    pDev->OutCS = pDev->deviceSpace = Dev_MonoK;
    pDev->outputChannels = 1;
    pDev->underColor = underColor.data();
    pDev->black = black.data();
    std::fill_n(pDev->transfer, changeable_transfers, identity.data());
    std::fill(std::begin(pDev->pixel), std::end(pDev->pixel), 0xFFFF);
    pDev->requestedModes = pDev->activeModes = initial_modes;
    return 0;
}

int csSetPCLSource(std::int32_t space)
{
    static constexpr std::int32_t sources[] = {PCL_RGB, Dev_MonoK, Dev_Gray, Dev_CMY, PCL_sRGB};
    if (std::find(std::begin(sources), std::end(sources), space) == std::end(sources))
        return 1;
    if (space == csPCLState.InCS)
        return 0;
    csPCLState.InCS = space;
    return csValidateSpaces(&csPCLState, 0);
}

int csSetPCLSourceCode(int code)
{
    std::int32_t space = csSpaceOfPCLCode(code);
    if (space == csPCLState.InCS)
        return 0;
    if (space == PCL_Lab || space == PCL_LC)
        return 2;
    return csSetPCLSource(space == PCL_ColRGB ? PCL_sRGB : space);
}

int csApplyPCLState(csState *pDev)
{
    bool spaces_changed = (pDev->changedItems & CS_SPACES_CHANGED) != 0;
    pDev->changedItems = 0;
    return spaces_changed ? csValidateSpaces(pDev, 1) : 0;
}

int csValidateSpaces(csState *pDev, int checkOutput)
{
    constexpr std::uint32_t classes = 0xF0000;
    if (!csIsCalibrated(pDev->InCS))
        pDev->requestedModes |= CS_FROM_DEVICE;
    else if (csIsCalibrated(pDev->OutCS))
        pDev->requestedModes |= CS_BETWEEN_CALIBRATED;
    else
        pDev->requestedModes |= CS_CALIBRATED_TO_DEVICE;
    if (!checkOutput)
        return 0;
    pDev->activeModes |= pDev->requestedModes & classes;
    return fits_channels(pDev->OutCS, pDev->outputChannels) ? 0 : 2;
}

int csSetOutputSpace(csState *pDev, std::int32_t outCS, int check)
{
    DBGassert(!check || outCS == pDev->InCS);
    int channels = csOutputChannels(outCS);
    if (channels == 0)
        return 2;
    pDev->OutCS = outCS;
    pDev->outputChannels = static_cast<std::uint8_t>(channels);
    return 0;
}

int csSetDeviceSpace(csState *pDev, std::int32_t space)
{
    if (space != Dev_Gray && space != Dev_RGB && space != Dev_CMYK)
        return 1;
    pDev->deviceSpace = space;
    return 0;
}

std::uint32_t csNeedsConversion(const csState *pDev)
{
    if (pDev->InCS == pDev->OutCS && csIsCalibrated(pDev->InCS))
        return 0;
    constexpr std::uint32_t spaces_differ = 0x1;
    std::uint32_t modes = pDev->activeModes & CS_FORCE_CONVERSION;
    if (pDev->InCS != pDev->OutCS)
        modes |= spaces_differ;
    if (pDev->InCS == Dev_RGB && pDev->OutCS == Dev_CMYK)
        modes |= pDev->activeModes & CS_BLACK_GENERATION;
    return modes;
}

int csSetTransfer(int channel, csState *pDev, int mode)
{
    if (!pDev || channel < 0 || channel > changeable_transfers || (mode != 0 && mode != 255))
        return 1;
    pDev->transfer[channel] = mode == 0 ? nullptr : identity.data();
    return 0;
}

int csReleaseTransfers(csState *pDev)
{
    for (int channel = 0; channel < changeable_transfers; ++channel) {
        if ((pDev->changedItems & CS_TRANSFER_CHANGED << channel) == 0)
            continue;
        void *table = pDev->transfer[channel];
        if (table && table != identity.data())
            CCM_RefCountRemove(&table);
        pDev->transfer[channel] = nullptr;
    }
    pDev->changedItems = 0;
    return 0;
}

void csQueryDeviceColors(csState *pDev, int set, std::uint32_t bits)
{
    DBGassert(pDev);
    if (set)
        pDev->activeModes |= bits;
    else
        pDev->activeModes &= ~bits;
}
