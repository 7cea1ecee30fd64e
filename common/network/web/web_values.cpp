/*
 * Lets named settings be read and saved as texts through the product's table. web_save() holds one
 * mutex while it goes through its steps: collect_changes() finds the rows and drops what stays the
 * same, is_valid() tests each change, web_check_together() tests them as a set, and only then does
 * store_all() set them. When one can't be set, the old texts that are known are put back.
 */
#include "common/network/web/web_values.h"

#include <algorithm>

#include "common/base/text/str.h"
#include "common/network/web/markup.h"
#include "common/settings/nvram/nvram.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t longest_text = 255;
constexpr std::uint32_t longest_list = 32;

// Keeps a second save from changing a value between this one's reading of the old text and its
// putting it back.
tx_mutex one_save;

std::optional<std::string> read_at(oid_t oid, std::uint32_t index)
{
    if (oid_get_type(oid) == OID_TYPE_UINT32) {
        std::uint32_t number;
        if (oid_get_uint32(oid, index, &number) != 0)
            return std::nullopt;
        return std::to_string(number);
    }
    char text[longest_text + 1];
    if (oid_get_string(oid, index, text, sizeof text) != 0)
        return std::nullopt;
    return text;
}

std::optional<std::string> read_list(oid_t oid)
{
    std::optional<std::string> list = read_at(oid, 0);
    // The first item has to exist; after it the first gap ends the list. Items a and b give "a,
    // b".
    for (std::uint32_t index = 1; list && index < longest_list; ++index) {
        std::optional<std::string> item = read_at(oid, index);
        if (!item)
            break;
        *list += ", " + *item;
    }
    return list;
}

// Calls the function for the OID's type: oid_test_... or oid_set_...
bool apply(oid_t oid, const std::string &text, decltype(oid_set_string) *to_string,
           decltype(oid_set_uint32) *to_number)
{
    if (oid_get_type(oid) == OID_TYPE_STRING)
        return to_string(oid, 0, text.c_str()) == 0;
    const auto number = str_to_number<std::uint32_t>(text);
    return number && to_number(oid, 0, *number) == 0;
}

bool is_offered(const web_value &value, const std::string &text)
{
    // Compares texts, not numbers: for the choice 1 the text has to be 1, as 01 is refused.
    return std::ranges::any_of(value.choices, [&](const web_choice &choice) {
        return std::to_string(choice.number) == text;
    });
}

bool is_valid(const web_change &change)
{
    return change.text.size() <= longest_text && markup_is_printable(change.text) &&
           (change.value->kind != web_kind::choice || is_offered(*change.value, change.text)) &&
           apply(change.value->oid, change.text, oid_test_string, oid_test_uint32);
}

bool store(const web_value &value, const std::string &text)
{
    return apply(value.oid, text, oid_set_string, oid_set_uint32);
}

web_fault fault_of(const web_value &value, std::string_view what)
{
    // The label Timeout gives "Timeout is not valid.", with the rule behind it if the row has one.
    std::string message = std::string{value.label}.append(what);
    return {value.name, *value.rule ? message + ' ' + value.rule : message};
}

// Leaves out what wouldn't change: setting it may restart a service.
std::optional<web_fault> collect_changes(const http_pairs &pairs, std::vector<web_change> &changes)
{
    for (const auto &[name, text] : pairs) {
        const web_value *value = web_find_value(name);
        if (!value || !value->is_writable())
            return web_fault{name, "There is no setting " + name + "."};
        // Done before the unchanged ones are dropped: with 5 stored, a pair with 7 and a later one
        // with 5 leave nothing to set.
        std::erase_if(changes, [=](const web_change &earlier) { return earlier.value == value; });
        std::optional<std::string> old_text = web_read(*value);
        // A stored text that ends in a blank and comes back as it was is no change, while trimming
        // would make it one.
        bool keeps_blanks = value->kind == web_kind::secret || text == old_text;
        // Phones add a blank to a word that they complete.
        std::string_view meant = keeps_blanks ? text : http_trim(text);
        changes.push_back({value, std::string{meant}, old_text});
    }
    // A secret has no old text, so it stays in even when it is the same.
    std::erase_if(changes, [](const web_change &change) { return change.text == change.old_text; });
    std::ranges::sort(changes, {}, &web_change::value);  // the table's order: they point into it
    // A secret can't be put back, so it is set last.
    std::stable_partition(changes.begin(), changes.end(), [](const web_change &change) {
        return change.value->kind != web_kind::secret;
    });
    return std::nullopt;
}

std::optional<web_fault> store_all(std::span<const web_change> changes)
{
    for (std::size_t i = 0; i < changes.size(); ++i) {
        const web_change &change = changes[i];
        if (store(*change.value, change.text))
            continue;
        // The failed one too: its owner may have taken it for this run.
        const std::span<const web_change> tried = changes.first(i + 1);
        // Backwards: if the third change fails, the third, second and first get their old texts in
        // turn. Those after it were never set.
        for (auto each = tried.rbegin(); each != tried.rend(); ++each) {
            if (each->old_text)
                store(*each->value, *each->old_text);
        }
        web_after_put_back(tried);
        return fault_of(*change.value, " could not be set.");
    }
    web_after_save(changes);
    return std::nullopt;
}

}  // namespace

const web_value *web_find_value(std::string_view name)
{
    std::span<const web_value> table = web_value_table();
    auto found =
        std::ranges::find_if(table, [=](const web_value &row) { return row.name == name; });
    return found == table.end() ? nullptr : &*found;
}

std::optional<std::string> web_read(const web_value &value)
{
    if (value.kind == web_kind::secret)
        return std::nullopt;
    return value.kind == web_kind::list ? read_list(value.oid) : read_at(value.oid, 0);
}

std::optional<web_fault> web_save(const http_pairs &values)
{
    mutex_guard guard{one_save};
    std::vector<web_change> changes;
    if (auto fault = collect_changes(values, changes))
        return fault;
    // All are tested before the first is set, and each by itself before web_check_together(),
    // which counts on that.
    for (const web_change &change : changes) {
        if (!is_valid(change))
            return fault_of(*change.value, " is not valid.");
    }
    if (auto fault = web_check_together(changes))
        return fault;
    auto fault = store_all(changes);
    // Also after a fault, because by then values may have been set and put back.
    nvram_flush();  // whoever is told that the values are saved may switch the printer off
    return fault;
}

void web_values_init()
{
    tx_mutex_create(one_save, "web_save_mutex", true);
}
