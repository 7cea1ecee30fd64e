// slp_predicate.h: tests a service's attributes against the predicate of a request (RFC 2608, 8.1).
//
//   attributes = "(tag=value),(tag=value)..."
//   filter     = "(&" filter... ")"  |  "(|" filter... ")"  |  "(!" filter ")"
//              | "(" tag "=" pattern ")"  |  "(" tag "<=" value ")", also with ">=" and "~="
//
// Case doesn't matter. In values and patterns "\XX" stands for a byte, and in a pattern "*" for any
// text.
#pragma once

#include <optional>
#include <string_view>

// Nothing for a malformed predicate. An empty one always holds.
std::optional<bool> slp_predicate_holds(std::string_view predicate, std::string_view attributes);

bool slp_pattern_matches(std::string_view pattern, std::string_view text);
