// escl_documents.h: what the scanner tells its clients of itself.
#pragma once

#include <string>

// Model name and serial number are read once.
void escl_scan_init_scan_capabilities();

// `origin` is the printer's URI as the client writes it, without a path.
std::string eSCL_BuildScannerCapabilities(const std::string &origin);
std::string eSCL_BuildScannerStatus();
