// font_download.h: the operators that download fonts and their characters, and remove them.
#pragma once

void doBeginFontHeader();
void doReadFontHeader();
void doEndFontHeader();
void doBeginChar();
void doReadChar();
void doRemoveFont();

// The operator EndChar. Also ends a download that was broken off; does nothing without one.
void XLendFontDownload();
