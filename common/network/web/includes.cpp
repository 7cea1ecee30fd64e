#include "common/network/web/includes.h"

#include <algorithm>
#include <vector>

#include "common/base/memory/memory.h"
#include "common/files/whole_files/files.h"
#include "common/network/web/form_fields.h"
#include "common/network/web/markup.h"

namespace {

class page_filler {
public:
    page_filler(const std::string &folder, const page_context &context)
        : folder_{folder}, context_{context}, page_row_{context.variables, context.lists}
    {
    }

    bool add_file(std::string_view name);
    std::string take_page() { return std::move(page_); }

private:
    bool is_shown() const { return std::ranges::count(conditions_, false) == 0; }
    bool follow_condition(std::string_view tag);
    bool add_tag(std::string_view tag);
    bool add_rows(std::string_view list_and_file);
    const std::string *variable(std::string_view name) const;
    std::string text_of(std::string_view name) const;
    std::string label_of(std::string_view name) const;
    std::string field_for(std::string_view name) const;
    bool holds(std::string_view condition) const;

    const std::string &folder_;
    const page_context &context_;
    std::string page_;
    std::vector<bool> conditions_;  // of the open {{if}}s
    page_row page_row_;
    std::vector<const page_row *> rows_{&page_row_};  // the innermost last
};

bool page_filler::add_file(std::string_view name)
{
    std::optional<std::string> file = web_read_file((folder_ + '/').append(name));
    if (!file)
        return false;
    for (std::string_view rest = *file; !rest.empty();) {
        std::string_view plain = str_take_until(rest, "{{");
        std::string_view tag = str_take_until(rest, "}}");
        if (is_shown())
            page_ += plain;
        if (!follow_condition(tag) && is_shown() && !add_tag(tag))
            return false;
    }
    return true;
}

// Returns false for other tags.
bool page_filler::follow_condition(std::string_view tag)
{
    std::string_view word = str_take_until(tag, " ");
    if (word == "if")
        conditions_.push_back(is_shown() && holds(tag));
    else if (word == "else" && !conditions_.empty())
        conditions_.back().flip();
    else if (word == "end" && !conditions_.empty())
        conditions_.pop_back();
    else
        return false;
    return true;
}

bool page_filler::add_tag(std::string_view tag)
{
    std::string_view word = str_take_until(tag, " ");
    if (word == "file")
        return add_file(tag);
    if (word == "each")
        return add_rows(tag);
    if (word == "field")
        page_ += field_for(tag);
    else
        page_ += markup_escape(word == "label" ? label_of(tag) : text_of(word));
    return true;
}

bool page_filler::add_rows(std::string_view list_and_file)
{
    std::string_view name = str_take_until(list_and_file, " ");
    for (std::size_t depth = rows_.size(); depth-- > 0;) {
        const std::vector<page_list> &lists = rows_[depth]->lists;
        auto list = std::ranges::find(lists, name, &page_list::name);
        if (list == lists.end())
            continue;
        for (const page_row &row : list->rows) {
            rows_.push_back(&row);
            bool is_added = add_file(list_and_file);
            rows_.pop_back();
            if (!is_added)
                return false;
        }
        return true;
    }
    return true;
}

const std::string *page_filler::variable(std::string_view name) const
{
    for (std::size_t depth = rows_.size(); depth-- > 0;) {
        if (const std::string *value = http_find(rows_[depth]->variables, name))
            return value;
    }
    return nullptr;
}

std::string page_filler::text_of(std::string_view name) const
{
    if (const web_value *value = web_find_value(name))
        return web_read(*value).value_or("");
    const std::string *value = variable(name);
    return value ? *value : "";
}

std::string page_filler::label_of(std::string_view name) const
{
    std::string text = text_of(name);
    if (const web_value *value = web_find_value(name)) {
        for (const web_choice &choice : value->choices) {
            if (std::to_string(choice.number) == text)
                return choice.label;
        }
    }
    return text;
}

std::string page_filler::field_for(std::string_view name) const
{
    const web_value *value = web_find_value(name);
    if (!value || !value->is_writable())
        return {};
    // Browsers go to the wrong field, so the notice at the top may be out of sight.
    std::string fault = context_.wrong_name == name ? text_of("fault") : "";
    if (value->kind == web_kind::secret)
        return web_form_field(*value, "", fault);
    std::optional<std::string> text = web_read(*value);
    for (const http_pair &entered : context_.entered) {
        if (entered.name == name)
            text = entered.value;
    }
    return text ? web_form_field(*value, *text, fault) : "";
}

bool page_filler::holds(std::string_view condition) const
{
    bool compares = condition.find('=') != condition.npos;
    std::string text = text_of(str_take_until(condition, "="));
    return compares ? text == condition : !text.empty() && text != "0";
}

}  // namespace

std::optional<std::string> web_read_file(const std::string &path)
{
    char *data;
    std::uint64_t size;
    if (readfile_into_ram(path.c_str(), &data, &size) != 0)
        return std::nullopt;
    mem_owner<char> owner{data};
    return std::string{data, size};
}

std::optional<std::string> web_fill_page(const std::string &folder, std::string_view file,
                                         const page_context &context)
{
    page_filler filler{folder, context};
    return filler.add_file(file) ? std::optional{filler.take_page()} : std::nullopt;
}
