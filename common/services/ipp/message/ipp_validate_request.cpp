#include "common/services/ipp/message/ipp_validate_request.h"

#include <algorithm>
#include <initializer_list>

#include "common/base/text/str.h"

namespace {

using enum ipp_tag;
using names = std::initializer_list<std::string_view>;

constexpr std::string_view charset = "attributes-charset";
constexpr std::string_view language = "attributes-natural-language";
constexpr std::string_view printer_uri = "printer-uri";

bool begins_with(const ipp_attr_grps &reqattr, names expected)
{
    const ipp_attr_grp *group = ipp_find_operation_group(reqattr);
    const ipp_attr *attribute = group ? group->attr.first : nullptr;
    for (std::string_view name : expected) {
        if (!attribute || attribute->name != name)
            return false;
        attribute = attribute->next;
    }
    return true;
}

bool ipp_expected_all_found(const ipp_attr_grps &reqattr, names expected)
{
    const ipp_attr_grp *group = ipp_find_operation_group(reqattr);
    return std::ranges::all_of(expected, [=](auto name) { return ipp_find_attr(group, name); });
}

// Fails the reader for a value that is no text.
std::string_view read_text(ipp_tag tag, byte_reader &in)
{
    if (tag == TEXT_WITH_LANGUAGE || tag == NAME_WITH_LANGUAGE) {
        in.skip(in.be16());
        return in.text(in.be16());
    }
    bool is_text = tag == TEXT_WITHOUT_LANGUAGE || tag == NAME_WITHOUT_LANGUAGE ||
                   (tag >= KEYWORD && tag <= MIME_MEDIA_TYPE);
    if (!is_text)
        in.fail();
    return in.text(in.left());
}

bool is_printable(char32_t code)
{
    constexpr char32_t del = 0x7F;
    return (code >= ' ' && code != del) || code == '\t' || code == '\n' || code == '\r';
}

}  // namespace

bool ipp_validate_cups_get_printers(const ipp_attr_grps &reqattr)
{
    return begins_with(reqattr, {charset, language});
}

bool ipp_validate_get_printer_attributes(const ipp_attr_grps &reqattr)
{
    return begins_with(reqattr, {charset, language, printer_uri});
}

bool ipp_validate_print_job(const ipp_attr_grps &reqattr)
{
    return ipp_expected_all_found(reqattr, {charset, language, printer_uri});
}

bool ipp_validate_send_document(const ipp_attr_grps &reqattr)
{
    return ipp_expected_all_found(reqattr, {charset, language, "last-document"}) &&
           (ipp_expected_all_found(reqattr, {printer_uri, "job-id"}) ||
            ipp_expected_all_found(reqattr, {"job-uri"}));
}

int ipp_get_string_value(const ipp_attr_grps &reqattr, std::string_view name,
                         std::string_view *text, std::size_t longest)
{
    const ipp_attr_value *found = ipp_first_value(ipp_find_attr(reqattr, name));
    if (!found)
        return IPP_ATTR_NOT_FOUND;
    byte_reader in{found->data};
    std::string_view read = read_text(found->tag, in);
    if (in.failed())
        return IPP_WRONG_SYNTAX;
    if (read.size() > longest)
        return IPP_VALUE_TOO_LONG;
    *text = read;
    return IPP_OK;
}

int ipp_get_bool_value(const ipp_attr_grps &reqattr, std::string_view name, bool *value)
{
    const ipp_attr_value *found = ipp_first_value(ipp_find_attr(reqattr, name));
    if (!found)
        return IPP_ATTR_NOT_FOUND;
    if (found->tag != BOOLEAN)
        return IPP_WRONG_SYNTAX;
    if (found->data.size() != 1)
        return IPP_VALUE_TOO_LONG;
    if (found->data[0] > 1)
        return IPP_WRONG_SYNTAX;
    *value = found->data[0];
    return IPP_OK;
}

int ipp_get_int_value(const ipp_attr_grps &reqattr, std::string_view name, std::uint32_t *value)
{
    const ipp_attr_value *found = ipp_first_value(ipp_find_attr(reqattr, name));
    if (!found)
        return IPP_ATTR_NOT_FOUND;
    byte_reader in{found->data};
    std::uint32_t number = found->tag == BOOLEAN ? in.u8() : in.be32();
    if ((found->tag != INTEGER && found->tag != BOOLEAN) || in.failed() || in.left() != 0)
        return IPP_WRONG_SYNTAX;
    *value = number;
    return IPP_OK;
}

bool ipp_is_utf8(std::string_view text)
{
    while (!text.empty()) {
        std::optional<char32_t> code = str_take_utf8(text);
        if (!code || !is_printable(*code))
            return false;
    }
    return true;
}
