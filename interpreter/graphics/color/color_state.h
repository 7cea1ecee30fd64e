// color_state.h: from which colour space into which a job converts, and by which tables.
#pragma once

#include <cstdint>

#include "interpreter/graphics/color/color_space.h"

constexpr int CS_CHANNELS = 8;

// How sRGB colours are changed before they are printed (color_treatment.h).
enum csColorTreatment : std::uint8_t {
    RM_NoIntent = 0,  // not set
    CS_BRIGHTER,
    CS_PLAIN,  // darker by one level of 255 at most
    CS_VIVID,  // this one and the next are clearly darker
    CS_DEEP,
    CS_UNCHANGED,
};
constexpr csColorTreatment CS_PCL5_DEFAULT_TREATMENT = CS_BRIGHTER;
constexpr csColorTreatment CS_PCLXL_DEFAULT_TREATMENT = CS_UNCHANGED;

// How CMYK output prints grays.
constexpr std::uint8_t RM_NoNeutralAxis = 0;  // for other output
constexpr std::uint8_t CS_GRAYS_IN_BLACK = 1;
constexpr std::uint8_t CS_GRAYS_IN_COLOR = 2;

// Modes of a conversion.
constexpr std::uint32_t CS_FORCE_CONVERSION = 0x2;  // even between equal spaces
constexpr std::uint32_t CS_BLACK_GENERATION = 0xC;  // CMYK output gets black for dark colours
constexpr std::uint32_t CS_FROM_DEVICE = 0x10000;   // the source space isn't calibrated
constexpr std::uint32_t CS_CALIBRATED_TO_DEVICE = 0x20000;
constexpr std::uint32_t CS_BETWEEN_CALIBRATED = 0x40000;

// Items that changed since the state was last applied.
constexpr std::uint32_t CS_SPACES_CHANGED = 0x3;
constexpr std::uint32_t CS_TRANSFER_CHANGED = 0x200;  // of channel 0; the others follow

enum csResult : int {
    CS_OK = 0,
    CS_REFUSED = 1,      // a wrong argument: nothing has changed
    CS_UNSUPPORTED = 2,  // a colour space, or a pair of them, that can't be converted
};

struct csState {
    std::int32_t InCS;         // the csColorSpace of the source
    std::int32_t OutCS;        // and that of the output
    std::int32_t deviceSpace;  // only stored: conversions go by OutCS
    std::uint8_t outputChannels;
    std::uint8_t neutralAxis;             // CS_GRAYS_IN_BLACK and so on
    std::uint8_t colorTreatment;          // a csColorTreatment
    const std::int16_t *underColor;       // taken from C, M and Y, by their minimum
    const std::uint8_t *black;            // generated, by the same minimum
    std::uint8_t *transfer[CS_CHANNELS];  // 256 bytes each, or null; not applied by conversions
    std::int32_t pixel[4];                // the one that is being converted
    std::uint32_t requestedModes;
    std::uint32_t activeModes;  // those in force
    std::uint32_t changedItems;
};

// The state of PCL 5 and PCL XL jobs, which never run at the same time.
extern csState csPCLState;

// Device RGB to black, as each job begins. Refuses a null state.
csResult csInitPCLState(csState *pDev);

// Set the source space of csPCLState, by id or by PCL's own code. A space that PCL jobs can't
// convert from is refused, or by code unsupported.
csResult csSetPCLSource(std::int32_t space);
csResult csSetPCLSourceCode(int code);

// Puts the modes in force that the spaces ask for, if these have changed, and clears changedItems.
// CS_UNSUPPORTED when the output space doesn't fit the number of channels.
csResult csApplyPCLState(csState *pDev);

// Requests the mode that the two spaces ask for. With `checkOutput` (1, else 0) it comes into
// force, and the result is that of csApplyPCLState().
csResult csValidateSpaces(csState *pDev, int checkOutput);

// Also sets the number of channels. With `check` (1, else 0) the space must be that of the source.
csResult csSetOutputSpace(csState *pDev, std::int32_t outCS, int check);

csResult csSetDeviceSpace(csState *pDev, std::int32_t space);  // gray, RGB or CMYK

// 0 when pixels can be copied, else the modes of their conversion.
std::uint32_t csNeedsConversion(const csState *pDev);

// Mode 255 sets the identity table, 0 none.
csResult csSetTransfer(int channel, csState *pDev, int mode);

// Drops the tables of the channels that changed, and clears changedItems. Always CS_OK.
csResult csReleaseTransfers(csState *pDev);

// Puts these modes in force, or with `set` 0 out of force.
void csQueryDeviceColors(csState *pDev, int set, std::uint32_t bits);
