// passage.h: PCL 5 inside a PCL XL page, for PassThrough and for fonts that a PCL string selects.
//
// A passage lasts from a PassThrough to the next other operator. PCL 5 draws on the same page, and
// keeps its own state from one passage of a session to the next. On a page that has marks it can't
// change paper or orientation, nor eject.
#pragma once

#include "common/base/bytes/byte_reader.h"

void PCLPassThrough();
void XLendPassage();  // brings PCL XL's state back; harmless outside a passage

// Makes the font that the string selects the current one of PCL XL.
void XLselectPCLFont(byte_span selection);

// Before such a font is used: runs its string again, if PCL 5 may have changed its font since.
void XLreselectPCLFont(int fontID);

void XLnotePageStart();
void XLclosePCL();  // frees PCL 5's state; harmless when it hasn't run
