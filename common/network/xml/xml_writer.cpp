/*
 * Appends markup to one string in the order of the calls, escaping attribute values and texts but
 * not names; whoever calls begin() directly must match it with end().
 */
#include "common/network/web/markup.h"
#include "common/network/xml/xml.h"

xml_writer::xml_writer() : text_{"<?xml version=\"1.0\" encoding=\"UTF-8\"?>"} {}

void xml_writer::begin(std::string_view name, attributes attributes)
{
    text_ += '<';
    text_ += name;
    for (const xml_attribute &attribute : attributes) {
        text_ += ' ';
        text_ += attribute.name;
        text_ += "=\"" + markup_escape(attribute.value) + '"';
    }
    text_ += '>';
}

void xml_writer::end(std::string_view name)
{
    text_ += "</";
    text_ += name;
    text_ += '>';
}

void xml_writer::add(std::string_view text)
{
    text_ += markup_escape(text);
}
