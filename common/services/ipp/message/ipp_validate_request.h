// ipp_validate_request.h: the checks of a request's operation attributes, and typed access to its
// values.
#pragma once

#include <cstdint>
#include <string_view>

#include "common/services/ipp/message/ipp_message.h"

// Whether the group begins with attributes-charset and attributes-natural-language.
bool ipp_validate_cups_get_printers(const ipp_attr_grps &reqattr);
// The same, and printer-uri comes next.
bool ipp_validate_get_printer_attributes(const ipp_attr_grps &reqattr);
// Whether it has those three, in any order.
bool ipp_validate_print_job(const ipp_attr_grps &reqattr);
// Whether it has the first two and last-document, and printer-uri with job-id, or job-uri.
bool ipp_validate_send_document(const ipp_attr_grps &reqattr);

// --- the first value of the first attribute of that name, in any group. A call that fails leaves
// its output as it was.

constexpr int IPP_OK = 0;
constexpr int IPP_WRONG_SYNTAX = -1;
constexpr int IPP_VALUE_TOO_LONG = -15;
constexpr int IPP_ATTR_NOT_FOUND = -17;

constexpr std::size_t ipp_longest_name = 255;

// Any kind of text, without its language. It is valid as long as the request.
int ipp_get_string_value(const ipp_attr_grps &reqattr, std::string_view name,
                         std::string_view *text, std::size_t longest = ipp_longest_name);
int ipp_get_bool_value(const ipp_attr_grps &reqattr, std::string_view name, bool *value);
// An integer or a boolean, but no enum.
int ipp_get_int_value(const ipp_attr_grps &reqattr, std::string_view name, std::uint32_t *value);

// Well-formed UTF-8 without control characters, other than tab, line feed and carriage return.
bool ipp_is_utf8(std::string_view text);
