// test_pages.h: the pages that PCL 5 prints about itself. Each begins with a full reset.
#pragma once

void HPTestPage(int page);  // 1 to 3
void HPConfigurationPage();
