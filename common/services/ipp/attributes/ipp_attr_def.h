// ipp_attr_def.h: the registry of printer attributes, and how a row of it becomes an attribute.
//
// Providers register their rows during start-up; afterwards the registry is only read.
#pragma once

#include <span>

#include "common/services/ipp/ipp_request.h"
#include "common/settings/oid/oid.h"

// The groups that "requested-attributes" can name, as bits. An attribute of none is only given when
// it is named itself.
enum ipp_attr_group : std::uint8_t {
    ipp_named_only = 0,
    ipp_job_template = 1,
    ipp_printer_description = 2,
};

// Adds an attribute's values to the last attribute of `out`. Without any, the attribute is left
// out.
using ipp_collec_func = void (*)(const ipp_req_ctxt_t &req, ipp_attr_grps &out);

// Where a row's values come from: all indexes of an OID, or a function. The fax-out service may
// have an OID of its own; with OID_INVALID it doesn't have the attribute. The tag NO_VALUE is the
// value itself, and no OID is read.
struct ipp_attr_source {
    constexpr ipp_attr_source(ipp_tag value_tag, oid_t values)
        : ipp_attr_source{value_tag, values, values}
    {
    }
    constexpr ipp_attr_source(ipp_tag value_tag, oid_t print_values, oid_t faxout_values)
        : tag{value_tag}, oid{print_values}, faxout_oid{faxout_values}
    {
    }
    constexpr ipp_attr_source(ipp_collec_func function) : collec_func{function} {}

    ipp_tag tag{};
    oid_t oid = 0;
    oid_t faxout_oid = 0;
    ipp_collec_func collec_func = nullptr;
};

struct ipp_attr_def {
    std::string_view name;
    ipp_attr_source source;
    ipp_attr_group group = ipp_printer_description;
};

// The rows and the name aren't copied. Of two added rows with one name the first is used; a
// replacement takes the place of the one that is there already, or is added.
struct ipp_attr_funcs {
    const char *reg_name;
    std::span<const ipp_attr_def> added;
    std::span<const ipp_attr_def> replacements;
};
// Call it before ipp_init().
void ipp_attr_funcs_register(const ipp_attr_funcs &provider);
// Fills the registry from the providers, in the order of their registration.
void ipp_insert_registered_lists();

// Adds the printer attributes group, with the rows that the request asks for.
void ipp_printer_attrs_group(const ipp_req_ctxt_t &req, ipp_attr_grps &out);

// Add to the last attribute of `out`. The first returns the result of reading the OID.
int ipp_add_oid_value(oid_t oid, std::uint32_t index, ipp_tag tag, ipp_attr_grps &out);
void ipp_add_oid_values(oid_t oid, ipp_tag tag, ipp_attr_grps &out);

// The request's "requested-attributes".
class ipp_req_attrs {
public:
    explicit ipp_req_attrs(const ipp_req_ctxt_t &req)
        : names_{ipp_find_attr(req.reqattr, "requested-attributes")}
    {
    }
    bool is_absent() const { return !names_; }
    bool has(std::string_view name) const;

private:
    const ipp_attr *names_;
};
