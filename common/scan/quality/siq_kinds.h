// siq_kinds.h: the kinds of settings in image-quality files. Each kind applies a value to a field
// of the scanvar, and prints the field.
#pragma once

#include <algorithm>
#include <array>

#include "common/base/debug/assert.h"
#include "common/scan/quality/siq_keywords.h"
#include "common/scan/support/scanlog.h"

namespace siq_kinds {

// The field's own type. integer::apply() casts to it, so a value wider than the field loses its
// upper bits unless `accepts` has limited it first.
template <auto field>
using type_of = std::remove_reference_t<decltype(std::declval<scanvar &>().*field)>;

// The keyword's own text, where there is one, is used as the format and gets two integers: the
// wanted length, then the found one.
inline void log_wrong_size(const siq_keyword &self, std::size_t wanted, std::size_t found)
{
    if (self.refused)
        scanlog_print1(self.refused, static_cast<int>(wanted), static_cast<int>(found));
    else
        scanlog_print1("ignoring bad %s; want %d entries, found %d entries\n", self.name,
                       static_cast<int>(wanted), static_cast<int>(found));
}

// The entry's list, or null when it has another length or is none.
inline const std::vector<std::int32_t> *list_of(const siq_keyword &self, const siq_entry &entry,
                                                std::size_t size)
{
    // Null also when the entry is a number or a text. The log then shows 0 entries found, just as
    // for an empty list.
    const auto *list = entry.list();
    if (list && list->size() == size)
        return list;
    log_wrong_size(self, size, list ? list->size() : 0);
    return nullptr;
}

// Sixteen values a line; long lists begin on a line of their own.
template <typename Values>
void print_values(const siq_keyword &self, const Values &values, auto value_of)
{
    // Eight values or fewer stay on the line of the name; from nine on, the values start on the
    // next line. The comma after the last value is fine, as the parser accepts one before the
    // closing brace.
    siq_printf(std::size(values) < 9 ? "%s = { " : "%s = {\n    ", self.name);
    int count = 0;
    for (auto value : values)
        siq_printf(++count % 16 == 0 ? "%d, \n    " : "%d, ", static_cast<int>(value_of(value)));
    siq_printf("}\n");
}

// For lists that are printed as they are stored; lane passes a function that picks out its byte
// instead.
constexpr auto itself = [](auto value) { return value; };

// --- one integer

// `accepts` returns whether the field takes the value, and may change it.
template <auto field, auto accepts>
struct integer {
    // Without a number, `accepts` isn't called, the log shows 0 and the field keeps its value.
    static bool apply(const siq_keyword &self, const siq_entry &entry, scanvar &sv)
    {
        const std::int32_t *number = entry.number();
        std::int32_t value = number ? *number : 0;
        if (!number || !accepts(value)) {
            // One of the texts shows the value twice.
            scanlog_print1(self.refused ? self.refused : "ignoring bad value %d\n", value, value);
            return false;
        }
        // What is stored is what `accepts` left in `value`: with as_flag, a 5 in the file is
        // stored, and printed again, as 1.
        sv.*field = static_cast<type_of<field>>(value);
        return true;
    }
    static void print(const siq_keyword &self, const scanvar &sv)
    {
        siq_printf("%s = %d\n", self.name, static_cast<int>(sv.*field));
    }
};

constexpr bool any(std::int32_t &)
{
    return true;
}
// Takes any number: -1 and 5 both become 1.
constexpr bool as_flag(std::int32_t &value)
{
    value = value != 0;
    return true;
}
// Takes any number and keeps its low eight bits: 256 becomes 0, and -1 becomes 255.
constexpr bool low_byte(std::int32_t &value)
{
    value &= 0xFF;
    return true;
}
// Both ends are allowed. The value isn't brought into the range: one outside it is refused and the
// field stays as it was.
template <std::int32_t low, std::int32_t high>
constexpr bool between(std::int32_t &value)
{
    return value >= low && value <= high;
}

template <auto field>
using flag = integer<field, as_flag>;
template <auto field>
using number = integer<field, any>;

// The field holds the place of the value in the list. Needs the text `refused`.
template <auto field, std::array codes>
struct coded {
    // With the codes {5, 10, 20}, for example, a 20 in the file stores 2, and a 7 is refused. An
    // entry that isn't a number takes the same way out as an unknown code, and is logged as 0.
    static bool apply(const siq_keyword &self, const siq_entry &entry, scanvar &sv)
    {
        const std::int32_t *number = entry.number();
        const auto *code = number ? std::ranges::find(codes, *number) : codes.end();
        if (code == codes.end()) {
            scanlog_print1(self.refused, number ? *number : 0);
            return false;
        }
        sv.*field = static_cast<std::int32_t>(code - codes.begin());
        return true;
    }
    static void print(const siq_keyword &self, const scanvar &sv)
    {
        // Turns the place back into the code that a file would have. A negative field becomes a
        // huge index here, so the one comparison catches it too.
        auto code = static_cast<std::size_t>(sv.*field);
        DBG_ASSERT_VALUE(code < codes.size(), code);
        siq_printf("%s = %d\n", self.name, codes[code]);
    }
};

// --- lists

// Three colours, or one value, which in a colour scan holds for all three. Without `valid`, as with
// rgb_tint, one value is the first colour's alone, and a wrong list sets the field to 0.
template <auto field, bool scanvar::*valid = nullptr>
struct triple {
    static bool apply(const siq_keyword &self, const siq_entry &entry, scanvar &sv)
    {
        const auto *list = entry.list();
        // Holds a lone number as a list of one, so that both forms share the code below. It must
        // live as long as `list`, which may point to it.
        std::vector<std::int32_t> single;
        if (const std::int32_t *number = entry.number()) {
            single = {*number};
            list = &single;
        }
        auto &to = sv.*field;
        if (!list || (list->size() != 1 && list->size() != 3)) {
            scanlog_print1("ignoring bad %s; want 1 or 3 entries, found %d entries\n", self.name,
                           list ? static_cast<int>(list->size()) : 0);
            if (self.refused)
                scanlog_print1(self.refused);
            // With `valid`, a wrong list leaves both the field and its flag alone.
            if constexpr (valid == nullptr)
                to = {};
            return false;
        }
        // Cleared first, so that colours the file doesn't give are 0 and not left over from the
        // class: a 7 in a mono scan gives {7, 0, 0}.
        to = {};
        for (std::size_t i = 0; i < list->size(); ++i)
            to[i] = static_cast<std::remove_reference_t<decltype(to[0])>>((*list)[i]);
        // In a colour scan 7 becomes {7, 7, 7}, whether it was written as 7 or as {7}. This reads
        // sv.cmode, so the mode must be set before the file is applied.
        if constexpr (valid != nullptr) {
            sv.*valid = true;
            if (list->size() == 1 && sv.cmode == SCAN_CMODE_COLOR)
                to.fill(to[0]);
        }
        return true;
    }
    static void print(const siq_keyword &self, const scanvar &sv)
    {
        // A field whose flag isn't set has no value worth printing, so its line is left out.
        if constexpr (valid != nullptr) {
            if (!(sv.*valid))
                return;
        }
        print_values(self, sv.*field, itself);
    }
};

template <auto field>
struct fixed_list {
    static bool apply(const siq_keyword &self, const siq_entry &entry, scanvar &sv)
    {
        auto &to = sv.*field;
        // The length must match exactly. Otherwise nothing is copied, and the field keeps all its
        // old entries.
        const auto *list = list_of(self, entry, to.size());
        if (list)
            std::ranges::copy(*list, to.begin());
        return list;
    }
    static void print(const siq_keyword &self, const scanvar &sv)
    {
        print_values(self, sv.*field, itself);
    }
};

template <uint32_array scanvar::*field, bool scanvar::*valid, std::int32_t size>
struct table {
    static bool apply(const siq_keyword &self, const siq_entry &entry, scanvar &sv)
    {
        const auto *list = list_of(self, entry, size);
        if (!list)
            return false;
        // The file's numbers are signed and the table's words aren't, so -1 is stored as
        // 0xFFFFFFFF.
        std::vector<std::uint32_t> words(list->begin(), list->end());
        if (uint32_array_copy(sv.*field, words) != SCANERR_NONE)
            return false;
        // Set only once the copy has worked, so that a failed copy doesn't mark the table as
        // filled.
        sv.*valid = true;
        return true;
    }
    static void print(const siq_keyword &self, const scanvar &sv)
    {
        if (sv.*valid)
            print_values(self, (sv.*field).entries(), itself);
    }
};

// Eight bits of each entry of a table.
template <uint32_array scanvar::*field, bool scanvar::*valid, std::int32_t size, unsigned shift>
struct lane {
    static bool apply(const siq_keyword &self, const siq_entry &entry, scanvar &sv)
    {
        const auto *list = list_of(self, entry, size);
        if (!list)
            return false;
        sv.*valid = true;
        if (uint32_array_ensure(sv.*valid, sv.*field, size) != SCANERR_NONE)
            return false;
        // Works in place and touches one byte of each word, so several keywords can fill the bytes
        // of one table in any order. With a shift of 8, the word 0x11223344 and the value 0x1AB
        // give 0x1122AB44.
        std::ranges::transform((sv.*field).entries(), *list, (sv.*field).data,
                               [](std::uint32_t word, std::int32_t value) {
                                   return (word & ~(0xFFu << shift)) |
                                          (static_cast<std::uint32_t>(value) & 0xFF) << shift;
                               });
        return true;
    }
    // The byte is printed unsigned, from 0 to 255. A -1 from a file is thus printed as 255, which
    // gives the same byte when it is read again.
    static void print(const siq_keyword &self, const scanvar &sv)
    {
        if (sv.*valid)
            print_values(self, (sv.*field).entries(),
                         [](std::uint32_t word) { return word >> shift & 0xFF; });
    }
};

}  // namespace siq_kinds
