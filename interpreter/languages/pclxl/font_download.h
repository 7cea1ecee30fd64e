// font_download.h: the operators that download fonts and their characters, and remove them.
#pragma once

void doBeginFontHeader();
void doReadFontHeader();
void doEndFontHeader();
void doBeginChar();
void doReadChar();
void doRemoveFont();

// EndChar, and any abnormal end. Harmless without a download.
void XLendFontDownload();
