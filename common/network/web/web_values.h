// web_values.h: the OIDs that the web may read and write, as texts. Pages, forms and the XML
// protocol all go through the product's one table; what isn't in it doesn't exist for them.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "common/network/http/syntax.h"
#include "common/settings/oid/oid.h"

enum class web_kind : std::uint8_t {
    status,   // read-only
    list,     // read-only: the texts at all indexes, with commas between them
    setting,  // a text or a number, as the OID's type says
    choice,   // one of the numbers in `choices`
    toggle,   // 0 or 1
    secret,   // write-only
};

struct web_choice {
    std::uint32_t number;
    const char *label;
};

struct web_value {
    const char *name;  // the OID's
    oid_t oid;
    web_kind kind = web_kind::status;
    const char *label = "";
    const char *rule = "";                // what is valid, in words
    std::span<const web_choice> choices;  // what a form offers; a `setting` may take more

    bool is_writable() const { return kind != web_kind::status && kind != web_kind::list; }
};

// Null if it isn't in the table.
const web_value *web_find_value(std::string_view name);
// Nothing for a secret, and for a value that this machine doesn't have.
std::optional<std::string> web_read(const web_value &value);

struct web_fault {
    std::string name;     // of the value that is wrong; empty when it is no value's fault
    std::string message;  // for people
};

// Tests all values, then sets all or none, in the table's order but secrets last. Of two pairs with
// one name the later counts.
std::optional<web_fault> web_save(const http_pairs &values);

// Before the first web_save().
void web_values_init();

// --- the product defines these

std::span<const web_value> web_value_table();

struct web_change {
    const web_value *value;
    std::string text;
    std::optional<std::string> old_text;
};
// Each of the changes is valid by itself. Returns a fault unless they fit each other, and what
// stays as it is.
std::optional<web_fault> web_check_together(std::span<const web_change> changes);
// Called when they have all been set.
void web_after_save(std::span<const web_change> changes);
// Called instead when the last of these couldn't be set. All but secrets have their old texts
// again.
void web_after_put_back(std::span<const web_change> changes);
