// errors.h: what can go wrong in a PCL XL job, and how operators say so.
//
// Warnings are collected until the session ends. An error is only noted: the operator returns as
// soon as it can, and the main loop then ends the job with a report (reports.h). Only the first
// error counts, so an operator may take all its attributes and ask XLfailed() once.
#pragma once

#include <cstdint>
#include <string_view>

#include "interpreter/graphics/device/result.h"

// The numbers are places in the table of names, where 16, 25 and 32 are empty. XLfontResult
// (xl_fonts.h) repeats some.
enum class XLerror : std::int8_t {
    NoProblem = -1,

    IllegalMediaSize,
    IllegalMediaSource,
    IllegalMediaDestination,
    IllegalOrientation,
    UndefinedFontNotRemoved,
    InternalFontNotRemoved,
    MassStorageFontNotRemoved,
    UndefinedStreamNotRemoved,
    InternalStreamNotRemoved,
    MassStorageStreamNotRemoved,
    StreamAlreadyRunning,
    CourierSubstituted,
    SymbolSubstituted,
    WingdingsSubstituted,
    NoPassthroughInNup,
    JobCancelled,

    // The errors begin here.
    UnsupportedBinding = 17,
    UnsupportedClassName,
    UnsupportedProtocol,
    IllegalStreamHeader,
    IllegalOperatorSequence,
    IllegalTag,
    InsufficientMemory,
    InternalOverflow,
    IllegalArraySize = 26,
    IllegalAttribute,
    IllegalAttributeCombination,
    IllegalAttributeDataType,
    IllegalAttributeValue,
    MissingAttribute,
    CurrentCursorUndefined = 33,
    NoCurrentFont,
    BadFontData,
    DataSourceNotOpen,
    ExtraData,
    IllegalDataLength,
    IllegalDataValue,
    MissingData,
    MissingDataOrExtraData,
    JPEGMissingData,
    JPEGInsufficientMemory,
    FontNameAlreadyExists,
    CannotReplaceCharacter,
    FontUndefined,
    FontUndefinedNoSubstituteFound,
    SymbolSetRemapUndefined,
    ImagePaletteMismatch,
    MissingPalette,
    ColorSpaceMismatch,
    RasterPatternUndefined,
    ClipModeMismatch,
    StreamUndefined,
    StreamCallingItself,
    StreamCurrentlyRunning,
    StreamStackFull,
    InternalStreamError,
    DataSourceNotClosed,
    MaxGSLevelsExceeded,
    FSTMismatch,
    UnsupportedCharacterClass,
    UnsupportedCharacterFormat,
    IllegalCharacterData,
    IllegalFontData,
    IllegalFontHeaderFields,
    IllegalNullSegmentSize,
    IllegalFontSegment,
    MissingRequiredSegment,
    IllegalGlobalTrueTypeSegment,
    IllegalGalleyCharacterSegment,
    IllegalVerticalTxSegment,
    IllegalVerticalExcludeSegment,
    IllegalBitmapResolutionSegment,
    FontInternalError,
    JPEGInternalError,
    IllegalPageRotation,  // images, patterns and scan lines need a multiple of 90 degrees
};

constexpr std::size_t XL_DETAIL_SIZE = 256;

// What has ended the job, or is about to.
struct XLoutcome {
    XLerror error = XLerror::NoProblem;
    int inputEvent = 0;  // the node event that ended the input
    char detail[XL_DETAIL_SIZE] = "";
};

extern XLoutcome XLend;

// The detail, such as the name of a font, is printed after the error's name. NoProblem is ignored.
void XLreportError(XLerror code, std::string_view detail = {});

// Whether the operator must stop: there was an error, or the input has ended.
inline bool XLfailed()
{
    return XLend.error != XLerror::NoProblem || XLend.inputEvent != 0;
}

// Reports the error unless the condition holds. True when the operator may go on.
inline bool XLcheck(bool condition, XLerror code)
{
    if (!condition)
        XLreportError(code);
    return !XLfailed();
}

// Checks a result of the device interface: only the lack of memory and an overflow are errors. True
// when the operator may go on.
bool XLcheckDevice(PDIresult result);

const char *XLerrorName(XLerror code);
