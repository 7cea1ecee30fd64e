// test_pages.h: the pages that PCL 5 prints about itself.
//
// Each begins with the eject of a marked page and a full reset. While the default paper is an
// envelope, only test page 2 is printed.
#pragma once

// Pages 1 and 3 show fonts, shades and the free memory. Page 2 is a line of text.
void HPTestPage(int page);

void HPConfigurationPage();
