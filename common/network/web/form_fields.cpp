#include "common/network/web/form_fields.h"

#include "common/network/web/markup.h"

namespace {

std::string attribute(std::string_view name, std::string_view value)
{
    return ' ' + std::string{name} + "=\"" + markup_escape(value) + '"';
}

std::string option(const std::string &number, std::string_view label, bool is_selected)
{
    return "<option" + attribute("value", number) + (is_selected ? " selected>" : ">") +
           markup_escape(label) + "</option>";
}

std::string options(const web_value &value, const std::string &text)
{
    std::string all;
    bool is_offered = false;
    for (const web_choice &choice : value.choices) {
        std::string number = std::to_string(choice.number);
        is_offered = is_offered || number == text;
        all += option(number, choice.label, number == text);
    }
    // Without this, saving the form would change a value that was set in another way.
    return is_offered ? all : all + option(text, text, true);
}

std::string control(const web_value &value, const std::string &text,
                    const std::string &common_attributes)
{
    if (value.kind == web_kind::secret)
        return R"(<input type="password" autocomplete="new-password" required)" +
               common_attributes + '>';
    // A browser sends nothing for an unchecked box. The hidden 0 counts then.
    if (value.kind == web_kind::toggle)
        return R"(<input type="hidden" value="0")" + attribute("name", value.name) + '>' +
               R"(<input type="checkbox" value="1")" + common_attributes +
               (text == "0" ? ">" : " checked>");
    if (!value.choices.empty())
        return "<select" + common_attributes + '>' + options(value, text) + "</select>";
    const char *type = oid_get_type(value.oid) == OID_TYPE_UINT32 ? "number" : "text";
    return "<input" + attribute("type", type) + attribute("value", text) + common_attributes + '>';
}

}  // namespace

std::string web_form_field(const web_value &value, const std::string &text,
                           const std::string &fault)
{
    std::string common_attributes = attribute("id", value.name) + attribute("name", value.name);
    if (!fault.empty())
        common_attributes += R"( aria-invalid="true" autofocus)";
    const std::string hint = fault.empty() ? value.rule : fault;
    std::string hint_element;
    if (!hint.empty()) {
        std::string id = std::string{value.name} + "-rule";
        common_attributes += attribute("aria-describedby", id);
        hint_element = "<small" + attribute("id", id) + '>' + markup_escape(hint) + "</small>";
    }
    return "<div" + attribute("class", value.kind == web_kind::toggle ? "toggle" : "field") +
           "><label" + attribute("for", value.name) + '>' + markup_escape(value.label) +
           "</label>" + control(value, text, common_attributes) + hint_element + "</div>";
}
