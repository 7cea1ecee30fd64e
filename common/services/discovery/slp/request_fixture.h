// request_fixture.h: SLP requests, for tests.
#pragma once

#include <string>

enum slp_function : char { slp_services = 1, slp_attributes = 6 };

// `texts` are the fields of the body: the previous responders, the service type or URL, the scopes,
// the predicate or the wanted tags, and in version 2 the security parameter index. In version 1, a
// request for services has the middle three as one, "type/scope/predicate/". slp.cpp describes the
// headers.
inline std::string slp_request(int version, slp_function function,
                               std::initializer_list<std::string> texts)
{
    using namespace std::string_literals;
    std::string message =
        version == 1 ? "\1?\0\0\0\0en\0\3\x12\x34"s : "\2?\0\0\0\0\0\0\0\0\x12\x34\0\2en"s;
    message[1] = function;
    for (const std::string &text : texts)
        message += std::string{'\0', static_cast<char>(text.size())} + text;
    const std::size_t end_of_length = version == 1 ? 3 : 4;  // its low byte
    message[end_of_length] = static_cast<char>(message.size());
    return message;
}
