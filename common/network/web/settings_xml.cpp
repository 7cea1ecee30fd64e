/*
 * Reads and writes the settings document, with expat doing the parsing. Its handlers share one
 * `reading`: begin_element() counts the depth up and end_element() down, and the depth decides
 * what an element or a text may be. The first thing out of place stops the parser, which makes
 * XML_Parse() fail and the whole document count for nothing. Writing puts names and values through
 * markup_escape().
 */
#include "common/network/web/settings_xml.h"

#include <memory>

#include <expat.h>

#include "common/network/web/markup.h"

using namespace std::string_view_literals;

namespace {

constexpr char declaration[] = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";

// A depth is the number of open elements.
constexpr int outside = 0, in_settings = 1, in_value = 2;

struct reading {
    XML_Parser parser;
    int depth = outside;
    http_pairs values;
    bool is_refused = false;  // expat may call a few more handlers after that
};

void refuse(reading &state)
{
    state.is_refused = true;
    XML_StopParser(state.parser, XML_FALSE);
}

// `attributes` holds names and values in turn, and ends with a null.
void begin_element(void *data, const char *element, const char **attributes)
{
    auto &state = *static_cast<reading *>(data);
    // Without attributes the test stops at the null in [0], and doesn't look at what lies behind
    // it.
    const bool has_only_a_name = attributes[0] && attributes[0] == "name"sv && !attributes[2];
    if (state.depth == in_settings && element == "value"sv && has_only_a_name)
        state.values.push_back({attributes[1]});
    else if (state.depth != outside || element != "settings"sv)
        refuse(state);
    // Counts refused elements too, as expat may still call end_element() for them.
    ++state.depth;
}

void end_element(void *data, const char *)
{
    --static_cast<reading *>(data)->depth;
}

void add_text(void *data, const char *characters, int length)
{
    auto &state = *static_cast<reading *>(data);
    std::string_view text{characters, static_cast<std::size_t>(length)};
    // A `value` refused for its attributes also leads to in_value, but adds no pair, so back()
    // might have none to return. Otherwise this appends, since expat may hand over one text in
    // several calls.
    if (state.depth == in_value && !state.is_refused)
        state.values.back().value += text;
    else if (text.find_first_not_of(" \t\r\n") != text.npos)
        refuse(state);
}

// Entities can only be declared there, so this also keeps out entity bombs and external files.
void begin_doctype(void *data, const char *, const char *, const char *, int)
{
    refuse(*static_cast<reading *>(data));
}

}  // namespace

std::optional<http_pairs> settings_xml_read(std::string_view document)
{
    std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser{XML_ParserCreate(nullptr),
                                                                        XML_ParserFree};
    if (!parser)
        return std::nullopt;
    reading state{parser.get()};
    XML_SetUserData(state.parser, &state);
    XML_SetElementHandler(state.parser, begin_element, end_element);
    XML_SetCharacterDataHandler(state.parser, add_text);
    XML_SetStartDoctypeDeclHandler(state.parser, begin_doctype);
    // XML_TRUE says that this is the whole document, so one that leaves `settings` open fails.
    if (XML_Parse(state.parser, document.data(), static_cast<int>(document.size()), XML_TRUE) !=
        XML_STATUS_OK)
        return std::nullopt;
    return std::move(state.values);
}

std::string settings_xml_write(const http_pairs &values)
{
    std::string document = std::string{declaration} + "<settings>\n";
    // The indentation is outside the values, where add_text() lets blanks pass.
    for (const auto &[name, value] : values)
        document +=
            "  <value name=\"" + markup_escape(name) + "\">" + markup_escape(value) + "</value>\n";
    return document + "</settings>\n";
}

std::string settings_xml_error(std::string_view name, std::string_view message)
{
    return std::string{declaration} + "<error name=\"" + markup_escape(name) + "\">" +
           markup_escape(message) + "</error>\n";
}
