// ipp_printer_attrs.h: the table of the standard printer attributes.
#pragma once

#include <cstddef>

void ipp_printer_attrs_register();

// "urn:uuid:" and the printer's UUID. False when that can't be read.
constexpr std::size_t ipp_uuid_urn_size = 64;
bool ipp_get_printer_uuid(char (&urn)[ipp_uuid_urn_size]);
