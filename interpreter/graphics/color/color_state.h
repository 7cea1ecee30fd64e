// color_state.h: from which colour space into which a job converts, and by which tables.
#pragma once

#include <cstdint>

#include "interpreter/graphics/color/color_space.h"

constexpr int CS_CHANNELS = 8;
constexpr std::uint8_t RM_NoIntent = 0;  // colour treatments are 1 to CS_LAST_TREATMENT
constexpr int CS_LAST_TREATMENT = 5;

// How CMYK output prints grays.
constexpr std::uint8_t RM_NoNeutralAxis = 0;  // for other output
constexpr std::uint8_t CS_GRAYS_IN_BLACK = 1;
constexpr std::uint8_t CS_GRAYS_IN_COLOR = 2;

// Modes of a conversion.
constexpr std::uint32_t CS_FORCE_CONVERSION = 0x2;
constexpr std::uint32_t CS_BLACK_GENERATION = 0xC;
constexpr std::uint32_t CS_FROM_DEVICE = 0x10000;
constexpr std::uint32_t CS_CALIBRATED_TO_DEVICE = 0x20000;
constexpr std::uint32_t CS_BETWEEN_CALIBRATED = 0x40000;

// Items that changed since the state was last applied.
constexpr std::uint32_t CS_SPACES_CHANGED = 0x3;
constexpr std::uint32_t CS_TRANSFER_CHANGED = 0x200;  // of channel 0; the others follow

struct csState {
    std::int32_t InCS;
    std::int32_t OutCS;
    std::int32_t deviceSpace;
    std::uint8_t outputChannels;
    std::uint8_t neutralAxis;
    std::uint8_t colorTreatment;
    const std::int16_t *underColor;       // taken from C, M and Y, by their minimum
    const std::uint8_t *black;            // generated, by the same minimum
    std::uint8_t *transfer[CS_CHANNELS];  // 256 bytes each, or null
    std::int32_t pixel[4];                // the one that is being converted
    std::uint32_t requestedModes;
    std::uint32_t activeModes;
    std::uint32_t changedItems;
};

// The state of PCL 5 and PCL XL jobs, which never run at the same time.
extern csState csPCLState;

// Device RGB to black, as each job begins. Returns 1 for a null state, else 0.
int csInitPCLState(csState *pDev);

// Set where the PCL state converts from, by id or by PCL's own code. Return 0 when that is
// possible.
int csSetPCLSource(std::int32_t space);
int csSetPCLSourceCode(int code);

// Return 0, or 2 when the spaces don't go together.
int csApplyPCLState(csState *pDev);
int csValidateSpaces(csState *pDev, int checkOutput);
int csSetOutputSpace(csState *pDev, std::int32_t outCS, int check);

// Gray, RGB or CMYK. Returns 1 for another space, else 0.
int csSetDeviceSpace(csState *pDev, std::int32_t space);

// 0 when pixels can be copied, else the modes of their conversion.
std::uint32_t csNeedsConversion(const csState *pDev);

// Mode 255 sets the identity table, 0 none. Returns 1 when nothing was changed.
int csSetTransfer(int channel, csState *pDev, int mode);

// Drops the tables of the channels that changed. Returns 0.
int csReleaseTransfers(csState *pDev);

void csQueryDeviceColors(csState *pDev, int set, std::uint32_t bits);
