// vertical_format.h: vertical tabs. Each line of a page belongs to some of 16 channels.
#pragma once

// Drops the table that the job has loaded: the channels follow from the page again.
void HPFreeVFCTable();
