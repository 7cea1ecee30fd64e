// page_descriptor.h: what the page queue and the output driver know about a finished page.
#pragma once

#include <cstdint>

#include "interpreter/render/surface/color_format.h"

struct PMspace;

// A pair of values, across and down the page.
struct PDIpair {
    std::int16_t x;
    std::int16_t y;
};

// Where nothing else is said, codes of papers, trays and settings are value ids of the option
// manager, and lengths are pixels. Origins and offsets count from the corner of the paper.
struct PDIpageInfo {
    std::int16_t tray;
    std::uint16_t paperSize;
    std::int16_t copies;
    std::int16_t paperType;
    std::int16_t density;

    std::uint8_t backSide;
    std::uint8_t simplex;

    PDIpair printableOrigin;
    PDIpair resolution;  // dots per inch
    std::int16_t pageWidth;
    std::int16_t pageHeight;
    std::int16_t bandHeight;
    DLcolorFormat deviceColorFormat;

    std::int32_t tray1Lock;
    std::int32_t tray2Lock;
    std::int32_t manualFeed;
    char jobOwner[256];
    char tonerModulus[128];

    // Nobody reads the rest.
    PMspace *space;
    std::int16_t outputBin;
    std::uint8_t blank;  // nothing was drawn
    std::uint8_t jamRecovery;
    std::uint8_t resolutionEnhancement;
    std::uint8_t callerFlag;  // which language ends the page
    std::int32_t isPCL;       // PCL 5 or PCL XL

    // More about the paper that the language selected.
    std::uint16_t paperCode;
    std::uint16_t pclPaperCode;  // of PCL 5's page size command
    std::uint8_t xlMediaCode;    // PCL XL's MediaSize
    PDIpair paper;               // its size
    PDIpair printable;           // the size of its printable area
    PDIpair paperPrintableOrigin;
    PDIpair portraitOffset;   // of PCL's logical page
    PDIpair landscapeOffset;  // the same
    PDIpair paperPoints;      // its size in 1/72 inch
    PDIpair secondPrintableOrigin;
};
