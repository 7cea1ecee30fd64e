// escl_documents.h: the XML documents ScannerCapabilities and ScannerStatus, in which the scanner
// describes itself to its clients.
#pragma once

#include <string>

// Reads the model name and the serial number, which the capabilities tell from then on.
void escl_scan_init_scan_capabilities();

// `origin` is the printer's URI as the client writes it, without a path.
std::string eSCL_BuildScannerCapabilities(const std::string &origin);
std::string eSCL_BuildScannerStatus();
