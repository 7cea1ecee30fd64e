// page_times.h: how long the pages and jobs took, told on the console.
#pragma once

void accumTimeStartJob();
void accumTimePage();
void accumTimeEndJob();
