// siq_file.cpp: the tokens and the grammar of image-quality files.
//
//     file        assignment...
//     assignment  name "=" value
//     value       integer, "string", or { integer, integer, ... }
#include "common/scan/quality/siq_file.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "common/scan/quality/siq_keywords.h"
#include "common/scan/support/scanlog.h"

namespace {

// The longest list that a setting takes has 1025 numbers.
constexpr std::size_t longest_list = 2048;
// Ten characters hold 0xFFFFFFFF and 4294967295. A minus sign uses up one of them, so a negative
// number has at most nine digits. The limit also keeps the int64_t in value_of from overflowing.
constexpr std::size_t longest_integer = 10;  // with its sign or "0x"

// The log shows these numbers.
enum token_kind : int {
    end_of_file = 0,
    decimal = 1,
    hexadecimal = 2,
    open_brace = 3,
    close_brace = 4,
    comma = 5,
    equals = 6,
    name = 7,
    string = 8,
    stray = 100,
};

// The text is a view into the file's text, so a token is good only as long as that text lives.
struct token {
    token_kind kind;
    std::string_view text;

    bool is_integer() const { return kind == decimal || kind == hexadecimal; }
    // For log lines, which are short.
    std::string shown() const { return std::string{text.substr(0, 64)}; }
};

constexpr bool is_digit(char ch)
{
    return ch >= '0' && ch <= '9';
}
constexpr bool is_letter(char ch)
{
    return (ch >= 'a' && ch <= 'z') || (ch >= 'A' && ch <= 'Z') || ch == '_';
}
constexpr bool is_name_character(char ch)
{
    return is_letter(ch) || is_digit(ch);
}
constexpr bool is_hexadecimal(char ch)
{
    return is_digit(ch) || (ch >= 'a' && ch <= 'f') || (ch >= 'A' && ch <= 'F');
}

class tokenizer {
public:
    explicit tokenizer(std::string_view text) : rest_{text} {}

    token next()
    {
        skip_blanks();
        if (rest_.empty())
            return {end_of_file, {}};
        char first = rest_.front();
        if (first == '"') {
            // The search starts at 1 to pass the opening quote. Strings have no escapes: the next
            // quote ends them, even on a later line. Without a closing quote, the opening one
            // becomes a stray token, which the parser refuses.
            if (std::size_t end = rest_.find('"', 1); end != rest_.npos) {
                token result = take(string, end + 1);
                // skip_blanks doesn't see line ends inside a string, so they are counted here.
                line_ += static_cast<int>(std::ranges::count(result.text, '\n'));
                return result;
            }
            return take(stray, 1);
        }
        if (is_letter(first))
            return take(name, length_of(is_name_character, 0));
        // The count starts behind "0x" and is 2 when no digit follows, or when fewer than two
        // characters are left. Then "0x" falls through and is read as the decimal 0 and the name
        // x. This has to come before the decimal case, which would take the 0 of "0x1F".
        if (std::size_t digits = length_of(is_hexadecimal, 2);
            rest_.starts_with("0x") && digits > 2)
            return take(hexadecimal, digits);
        std::size_t sign = first == '-' ? 1 : 0;
        // A minus sign without a digit fails this test and ends up as a stray token.
        if (std::size_t digits = length_of(is_digit, sign); digits > sign)
            return take(decimal, digits);
        constexpr std::string_view marks = "{},=";
        // In the same order as the characters of marks, because the position in one is the index
        // into the other.
        constexpr token_kind kinds[] = {open_brace, close_brace, comma, equals};
        std::size_t mark = marks.find(first);
        return take(mark == marks.npos ? stray : kinds[mark], 1);
    }

    int line() const { return line_; }

private:
    void skip_blanks()
    {
        while (!rest_.empty()) {
            char ch = rest_.front();
            if (ch == '#') {
                // The line end stays, for the next round to count. A comment on the last line may
                // have none; then find_first_of gives npos, and min cuts that to what is left.
                rest_.remove_prefix(std::min(rest_.find_first_of("\r\n"), rest_.size()));
            } else if (ch == '\n' || ch == '\r') {
                rest_.remove_prefix(rest_.starts_with("\r\n") ? 2 : 1);
                ++line_;
            } else if (ch == ' ' || ch == '\t') {
                rest_.remove_prefix(1);
            } else {
                return;
            }
        }
    }

    std::size_t length_of(bool (*belongs)(char), std::size_t from) const
    {
        while (from < rest_.size() && belongs(rest_[from]))
            ++from;
        return from;
    }

    token take(token_kind kind, std::size_t length)
    {
        token result{kind, rest_.substr(0, length)};
        rest_.remove_prefix(length);
        return result;
    }

    std::string_view rest_;
    int line_ = 1;
};

// Negative numbers wrap, and large ones saturate.
std::optional<std::int32_t> value_of(const token &number)
{
    if (number.text.size() > longest_integer) {
        scanlog_print1("parse error: bad integer \"%s\"\n", number.shown().c_str());
        return std::nullopt;
    }
    // from_chars knows no "0x" prefix, so it is cut off. It does read a minus sign.
    std::string_view digits = number.text.substr(number.kind == hexadecimal ? 2 : 0);
    std::int64_t value = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), value,
                    number.kind == hexadecimal ? 16 : 10);
    // Going through uint32_t keeps the bit pattern: -5 stays -5, and 0xFFFFFFFF becomes -1.
    // 9999999999 is first cut to 4294967295 and so becomes -1 too.
    return static_cast<std::int32_t>(
        static_cast<std::uint32_t>(std::min<std::int64_t>(value, UINT32_MAX)));
}

class parser {
public:
    parser(std::string_view text, siqdata &set) : tokens_{text}, set_{set} {}

    bool parse()
    {
        for (;;) {
            token first = tokens_.next();
            if (first.kind == end_of_file)
                break;
            // Tested before the name is looked up, so once 128 entries are stored any further
            // token ends the parse, even a repeated or unknown name.
            if (set_.entries.size() == siqdata::most_entries) {
                scanlog_print1("parse error: out of space for siqdata (max=%d)\n",
                               static_cast<int>(siqdata::most_entries));
                return false;
            }
            if (first.kind != name) {
                scanlog_print1("parse error line=%d, token=%d yytext=\"%s\"\n", tokens_.line(),
                               first.kind, first.shown().c_str());
                return false;
            }
            if (!parse_assignment(first))
                return false;
        }
        // Also reached by a file whose names are all unknown, since those are never stored.
        if (set_.entries.empty())
            scanlog_print1("no symbols found; empty file is an error\n");
        return !set_.entries.empty();
    }

private:
    // Logs what is wrong about a token.
    bool refuse(const char *format, const token &found)
    {
        if (found.kind == end_of_file)
            scanlog_print1("parse error: unexpected eof\n");
        else
            scanlog_print1(format, found.shown().c_str());
        return false;
    }

    bool parse_assignment(const token &keyword)
    {
        // An unknown name only gets a warning. Its value is still parsed, to find where the next
        // assignment starts, and a syntax error in it fails the file all the same.
        const siq_keyword *known = siq_find_keyword(keyword.text);
        if (!known)
            scanlog_print1("parse warning: ignore unknown name \"%s\"\n", keyword.shown().c_str());
        if (token mark = tokens_.next(); mark.kind != equals)
            return refuse("parse error: expected \"=\" found \"%s\"\n", mark);
        siq_entry entry{.id = known ? known->id : 0};
        if (!parse_value(entry))
            return false;
        if (known)
            store(std::move(entry));
        return true;
    }

    bool parse_value(siq_entry &entry)
    {
        token first = tokens_.next();
        if (first.is_integer()) {
            std::optional<std::int32_t> number = value_of(first);
            entry.value = number.value_or(0);
            return number.has_value();
        }
        if (first.kind == string) {
            // The token still has both quotes; they are dropped here. "" gives an empty string.
            entry.value = std::string{first.text.substr(1, first.text.size() - 2)};
            scanlog_print2("string=\"%s\"\n", first.shown().c_str());
            return true;
        }
        if (first.kind != open_brace)
            return refuse("parse error: unexpected token \"%s\"\n", first);
        return parse_list(entry.value.emplace<std::vector<std::int32_t>>());
    }

    // A comma may stand before the closing brace.
    bool parse_list(std::vector<std::int32_t> &list)
    {
        bool wants_integer = true;
        for (;;) {
            token next = tokens_.next();
            // Accepted in either state, so { } is an empty list and { 1, 2, } has two numbers.
            if (next.kind == close_brace)
                return true;
            if (next.kind != comma && !next.is_integer())
                return refuse("parse error: unexpected token \"%s\" in parse\n", next);
            // The two texts are swapped. They stay as people know them who search logs.
            if (wants_integer != next.is_integer())
                return refuse(wants_integer ? "parse error: expected \",\" not \"%s\"\n"
                                            : "parse error: expected integer at \"%s\"\n",
                              next);
            if (next.is_integer()) {
                std::optional<std::int32_t> number = value_of(next);
                if (!number)
                    return false;
                if (list.size() == longest_list) {
                    scanlog_print1("parse error: out of memory\n");
                    return false;
                }
                list.push_back(*number);
            }
            // Integers and commas take turns: { 1 2 } fails at the 2, and { , } at the comma.
            wants_integer = !wants_integer;
        }
    }

    // The last assignment counts, at the place of the first.
    void store(siq_entry entry)
    {
        // Entries are told apart by number alone, so two keywords must not share one.
        auto earlier = std::ranges::find(set_.entries, entry.id, &siq_entry::id);
        if (earlier == set_.entries.end()) {
            set_.entries.push_back(std::move(entry));
            return;
        }
        scanlog_print2("merge_duplicate %d\n", static_cast<int>(earlier - set_.entries.begin()));
        *earlier = std::move(entry);
    }

    tokenizer tokens_;
    siqdata &set_;
};

}  // namespace

// The pointer goes into entries, so adding an entry may leave it dangling.
const siq_entry *siqdata::find(std::int32_t id) const
{
    auto found = std::ranges::find(entries, id, &siq_entry::id);
    return found == entries.end() ? nullptr : &*found;
}

// Adds to what set already holds, with new values replacing old ones of the same keyword. After an
// error, set keeps the entries that were stored before it.
SCANERR siqparse_parse_file(std::string_view text, siqdata &set)
{
    bool parsed = parser{text, set}.parse();
    scanlog_print2("%s done error=%d\n", __func__, !parsed);
    if (!parsed)
        scanlog_print1("siq parse failed with error code %d\n", 1);
    return parsed ? SCANERR_NONE : SCANERR_INVALID_PARAM;
}
