// settings_xml.h: the document of the XML settings protocol.
//
//     <settings>
//       <value name="OID_PLATFORM_IO_TIMEOUT">30</value>
//     </settings>
#pragma once

#include <optional>
#include <string>

#include "common/network/http/syntax.h"

// Nothing for a document of any other shape, or with a DOCTYPE.
std::optional<http_pairs> settings_xml_read(std::string_view document);
std::string settings_xml_write(const http_pairs &values);
// <error name="…">message</error>
std::string settings_xml_error(std::string_view name, std::string_view message);
