/*
 * Collects attribute rows from providers into one table and writes the rows a request asks for
 * into its response. Providers are queued with ipp_attr_funcs_register, then merged by
 * ipp_insert_registered_lists, and ipp_printer_attrs_group walks the result for each request. A
 * row's values come from its function or from reading an OID index by index until a read fails.
 * The table holds pointers to the providers' rows, so those must live as long as the registry.
 */
#include "common/services/ipp/attributes/ipp_attr_def.h"

#include "common/base/debug/assert.h"

namespace {

constexpr std::size_t most_providers = 4;
constexpr std::size_t most_rows = 128;
constexpr std::uint32_t MAX_OID_INDEX = 100;
constexpr std::uint32_t longest_value = 1024;

struct {
    ipp_attr_funcs providers[most_providers];
    std::size_t provider_count = 0;
    const ipp_attr_def *rows[most_rows];
    std::size_t row_count = 0;
} registry;

std::span<const ipp_attr_def *> registered_rows()
{
    return {registry.rows, registry.row_count};
}

// False when the name is taken and may not be replaced.
bool insert(const ipp_attr_def &row, bool may_replace)
{
    // This refers to the slot itself, so a replacement takes over the old row's position and with
    // it the place in the response.
    for (const ipp_attr_def *&known : registered_rows()) {
        if (known->name != row.name)
            continue;
        if (may_replace)
            known = &row;
        return may_replace;
    }
    DBG_ASSERT(registry.row_count < most_rows);
    registry.rows[registry.row_count++] = &row;
    return true;
}

unsigned requested_groups(const ipp_req_ctxt_t &req, const ipp_req_attrs &requested)
{
    // The fax-out service gives only what is asked for by name.
    if (!is_ipp_print(req))
        return 0;
    // Naming nothing counts as "all" and gives 1 | 2 = 3; "job-template" alone gives 1; a list of
    // plain attribute names gives 0, which leaves the choice to the name test in
    // ipp_printer_attrs_group.
    bool wants_all = requested.is_absent() || requested.has("all");
    return (wants_all || requested.has("job-template") ? ipp_job_template : 0) |
           (wants_all || requested.has("printer-description") ? ipp_printer_description : 0);
}

void ipp_attr_def_add(const ipp_req_ctxt_t &req, const ipp_attr_def &row, ipp_attr_grps &out)
{
    const ipp_attr_source &source = row.source;
    out.add_attr(row.name);
    // The function is tested first because a row built from one keeps the default tag and OIDs,
    // which mean nothing there.
    if (source.collec_func)
        source.collec_func(req, out);
    else if (source.tag == ipp_tag::NO_VALUE)
        out.add_value(ipp_tag::NO_VALUE);
    else
        ipp_add_oid_values(is_ipp_print(req) ? source.oid : source.faxout_oid, source.tag, out);
}

}  // namespace

void ipp_attr_funcs_register(const ipp_attr_funcs &provider)
{
    DBG_ASSERT(registry.provider_count < most_providers);
    registry.providers[registry.provider_count++] = provider;
}

void ipp_insert_registered_lists()
{
    // One provider is finished before the next, so a replacement acts on rows of its own or
    // earlier providers; a later provider's added row of that name is dropped.
    for (const ipp_attr_funcs &provider : std::span{registry.providers, registry.provider_count}) {
        for (const ipp_attr_def &row : provider.added) {
            if (!insert(row, false))
                IPP_LOG(LOG_INFO, "IPP: Failed to add attributes for %s\n", provider.reg_name);
        }
        for (const ipp_attr_def &row : provider.replacements)
            insert(row, true);
    }
}

void ipp_printer_attrs_group(const ipp_req_ctxt_t &req, ipp_attr_grps &out)
{
    const ipp_req_attrs requested{req};
    const unsigned groups = requested_groups(req, requested);
    out.add_group(ipp_tag::PRINTER_ATTRIBUTES);
    for (const ipp_attr_def *row : registered_rows()) {
        if (row->group & groups || requested.has(row->name))
            ipp_attr_def_add(req, *row, out);
    }
}

int ipp_add_oid_value(oid_t oid, std::uint32_t index, ipp_tag tag, ipp_attr_grps &out)
{
    if (oid_get_type(oid) == OID_TYPE_UINT32) {
        std::uint32_t number;
        int result = oid_get_uint32(oid, index, &number);
        if (result == 0)
            out.add_number(tag, number);
        return result;
    }
    char oid_buf[longest_value];
    // Goes in as the room and comes back as the size, so a byte array may contain zeros; a string
    // ends at its terminator.
    std::uint32_t length = sizeof oid_buf;
    bool is_text = oid_get_type(oid) == OID_TYPE_STRING;
    int result = is_text ? oid_get_string(oid, index, oid_buf, length)
                         : oid_get_bytearray(oid, index, oid_buf, &length);
    if (result == 0)
        out.add_text(tag, is_text ? std::string_view{oid_buf} : std::string_view{oid_buf, length});
    return result;
}

void ipp_add_oid_values(oid_t oid, ipp_tag tag, ipp_attr_grps &out)
{
    // OID_SKIP marks a gap, not the end: the results 0, OID_SKIP, 0, error add the values of
    // indexes 0 and 2.
    for (std::uint32_t index = 0;; ++index) {
        DBG_ASSERT(index < MAX_OID_INDEX);
        int result = ipp_add_oid_value(oid, index, tag, out);
        if (result != 0 && result != OID_SKIP)
            return;
    }
}

bool ipp_req_attrs::has(std::string_view name) const
{
    for (const ipp_attr_value *value = ipp_first_value(names_); value; value = value->next) {
        if (as_text(value->data) == name)
            return true;
    }
    return false;
}
