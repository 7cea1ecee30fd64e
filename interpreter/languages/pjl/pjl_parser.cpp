/*
 * Turns one PJL line into a command with its parameters, or into the code of what is wrong with
 * it. PJLparseLine lets the tokenizer split the text, looks up the first token in the caller's
 * table, and has check_parameters compare the rest with that entry's limits and flags. The tokens
 * point into the caller's line, whose words are put into upper case in place, so the line must be
 * writable and outlive the result. The line has to pass PJLisPJLLine first, because the tokenizer
 * skips the marker unchecked and relies on the LF at the end.
 */
#include "interpreter/languages/pjl/pjl_parser.h"

#include <algorithm>

#include "interpreter/languages/pjl/pjl_codes.h"

namespace {

bool is_blank(char c)
{
    return c == ' ' || c == '\t';
}
bool is_digit(char c)
{
    return c >= '0' && c <= '9';
}
bool is_upper(char c)
{
    return c >= 'A' && c <= 'Z';
}
bool is_lower(char c)
{
    return c >= 'a' && c <= 'z';
}

// The upper end of ASCII, and all of 8-bit character sets: words may have these too.
bool is_extended(char c)
{
    // Where char is signed, a byte such as 0xE4 would be negative and fail the comparison, hence
    // the unsigned copy.
    unsigned char code = c;
    return code >= '{';
}

// A control character that no line may hold.
bool is_illegal(char c)
{
    // Unsigned here too, or bytes from 0x80 up could count as negative and so as control
    // characters.
    unsigned char code = c;
    return code < ' ' && !is_blank(c) && c != '\r' && c != '\n';
}

bool in_number(char c)
{
    return is_digit(c) || c == '+' || c == '.' || c == '-';
}

bool in_word(char c)
{
    return is_upper(c) || is_lower(c) || is_digit(c) || is_extended(c) || c == '-';
}

// The first character alone decides, so "-A" is read as a number and then fails as one. A word
// can't begin with an extended character or follow one that started another type, though it may
// contain extended ones.
PJLtokenType type_of(char first)
{
    if (first == '"')
        return PJLTKN_STRING;
    if (in_number(first))
        return PJLTKN_NUMBER;
    if (first == '@')
        return PJLTKN_AT;
    return is_upper(first) || is_lower(first) ? PJLTKN_WORD : PJLTKN_OTHER;
}

// Reads the tokens of one line. Its last character is always an LF, where every token ends.
class tokenizer {
public:
    tokenizer(char *line, int length, PJLline &parsed)
        : at(line + PJLmarker.size()), end(line + length), tokens(parsed.tokens)
    {
    }

    int read();
    int count = 0;

private:
    int skip_carriage_returns();
    int read_token();
    int read_string(PJLtoken &token);
    int read_number(PJLtoken &token);
    int read_word(PJLtoken &token);
    int read_to_end(PJLtoken &token);
    int read_rest();
    int mark_word();
    int take(PJLtoken &token);

    char *at;
    char *const end;
    PJLtoken *const tokens;
};

// Only the first error in a token counts.
void fail(PJLtoken &token, int error)
{
    if (!token.error)
        token.error = error;
}

// A CR counts for nothing, but only before another or the LF.
int tokenizer::skip_carriage_returns()
{
    // Looking at at[1] stays within the line, as a CR can't be its last character. Afterwards `at`
    // is on a character that isn't a CR, and that one is checked for being illegal, which is why
    // the loops below call this for each character.
    for (; *at == '\r'; ++at)
        if (at[1] != '\r' && at[1] != '\n')
            return PJL_BAD_WORD;
    return is_illegal(*at) ? PJL_ILLEGAL_CHARACTER : PJL_OK;
}

int tokenizer::read()
{
    // The limit keeps tokens[count] within the array. What stands behind the last token that fits
    // is not looked at.
    while (count < MAXPJLTOKENS) {
        if (int error = skip_carriage_returns())
            return error;
        if (*at == '\n')
            return PJL_OK;
        int error = PJL_OK;
        if (is_blank(*at))
            ++at;
        else if (*at == ':' || *at == '=')
            error = mark_word();
        else
            error = read_token();
        if (error)
            return error;
    }
    return PJL_OK;
}

// A colon or an equals sign with blanks before it belongs to the word that it follows. That can't
// be the command.
int tokenizer::mark_word()
{
    // Token 0 is the command, so a word to mark needs a count of at least 2. In "SET COPIES = 3"
    // COPIES becomes an option; a second "=" would fail, because COPIES is no longer a
    // PJLTKN_WORD.
    if (count < 2 || tokens[count - 1].type != PJLTKN_WORD)
        return PJL_SYNTAX;
    tokens[count - 1].type = *at++ == ':' ? PJLTKN_MODIFIER : PJLTKN_OPTION;
    return PJL_OK;
}

int tokenizer::read_token()
{
    PJLtoken &token = tokens[count];
    // Overwrites the whole token, so nothing of an earlier line stays in it. It is counted only
    // when take() is reached.
    token = {.text = at, .type = type_of(*at)};
    switch (token.type) {
    case PJLTKN_STRING:
        return read_string(token);
    case PJLTKN_NUMBER:
        return read_number(token);
    case PJLTKN_WORD:
        return read_word(token);
    default:
        return read_to_end(token);
    }
}

// Ends a token, and returns its error.
int tokenizer::take(PJLtoken &token)
{
    ++count;
    return token.error;
}

int tokenizer::read_string(PJLtoken &token)
{
    // Both quotes belong to the token: "AB" has length 4, and an empty string 2.
    for (++at; *at != '"'; ++at) {
        if (int error = skip_carriage_returns())
            return error;
        if (*at == '\n')
            return PJL_OPEN_STRING;
    }
    token.length = static_cast<int>(++at - token.text);
    return take(token);
}

int tokenizer::read_number(PJLtoken &token)
{
    for (;; ++at) {
        if (int error = skip_carriage_returns())
            return error;
        if (is_blank(*at) || *at == '\n')
            break;
        // Only a blank or the line end ends a number, so "3=4" is a bad number and not an option.
        // After an error the loop reads on, but the first error stays: "1.2.x" is reported for its
        // two points, not for the x.
        if (!in_number(*at))
            fail(token, PJL_BAD_NUMBER);
        if (*at == '.' && token.hasPoint)
            fail(token, PJL_TWO_POINTS);
        token.hasPoint |= *at == '.';
        ++token.length;
    }
    if (token.text[0] == '.')
        fail(token, PJL_NUMBER_STARTS_WITH_POINT);
    if (token.length == 1 && !is_digit(token.text[0]))
        fail(token, PJL_NUMBER_WITHOUT_DIGIT);
    return take(token);
}

int tokenizer::read_word(PJLtoken &token)
{
    for (;; ++at) {
        if (int error = skip_carriage_returns())
            return error;
        if (is_blank(*at) || *at == ':' || *at == '=' || *at == '\n')
            break;
        if (!in_word(*at))
            fail(token, PJL_BAD_WORD);
        // Later comparisons with names are exact, so this is what makes commands, options and
        // languages independent of case.
        if (is_lower(*at))
            *at += 'A' - 'a';
        ++token.length;
    }
    bool is_marked = *at == ':' || *at == '=';
    if (is_marked)
        token.type = *at++ == ':' ? PJLTKN_MODIFIER : PJLTKN_OPTION;
    // Has to be worked out before take(), which raises count. Only the command itself can take the
    // rest as plain text.
    bool takes_rest = !is_marked && count == 0 && (token.is("COMMENT") || token.is("ECHO"));
    int error = take(token);
    return error || !takes_rest ? error : read_rest();
}

int tokenizer::read_to_end(PJLtoken &token)
{
    for (; *at != '\n'; ++at) {
        if (int error = skip_carriage_returns())
            return error;
        // Skipping CRs may have led to the LF. It mustn't be counted, and the ++at of the loop
        // would run past it.
        if (*at == '\n')
            break;
        ++token.length;
    }
    return take(token);
}

// The text after ECHO or COMMENT keeps the CR of its line end.
int tokenizer::read_rest()
{
    while (is_blank(*at))
        ++at;
    if (*at == '\n' || (*at == '\r' && at + 2 == end))
        return PJL_OK;
    PJLtoken &token = tokens[count];
    // Leaves out only the LF: "HI" with CR and LF has length 3. The loop then checks the text and
    // leaves `at` on that LF, where read() stops.
    token = {.text = at, .length = static_cast<int>(end - 1 - at), .type = PJLTKN_REST};
    for (; at != end - 1; ++at) {
        if (*at == '\n')
            return PJL_GENERAL;
        if (*at == '\r' && at[1] != '\n')
            return PJL_BAD_WORD;
        if (is_illegal(*at))
            fail(token, PJL_ILLEGAL_CHARACTER);
    }
    return take(token);
}

// Whether the text is the beginning of the name.
bool begins(std::string_view name, const PJLtoken &text)
{
    return name.starts_with(text.view());
}

// A PJLpersonality, or 0 for an unknown name.
int personality_of(const PJLtoken &word)
{
    // The order settles short forms: "P" means PCL, while "PO" is POSTSCRIPT and "PD" is PDF.
    if (begins("PCL", word))
        return EMULATION_PCL;
    if (begins("POSTSCRIPT", word))
        return EMULATION_POSTSCRIPT;
    if (begins("PDF", word))
        return EMULATION_PDF;
    return begins("BRIVAN", word) ? EMULATION_BRIVAN : 0;
}

// FORMAT:BINARY stays among the parameters; LPARM:language is taken out of them, and `position`
// moves to its last token.
int read_modifier(std::span<PJLtoken> tokens, int &position, PJLline &parsed)
{
    const PJLtoken &modifier = tokens[position];
    const PJLtoken *value =
        position + 1 < static_cast<int>(tokens.size()) ? &tokens[position + 1] : nullptr;
    if (modifier.is("FORMAT")) {
        if (!value)
            return PJL_MODIFIER_WITHOUT_VALUE;
        // More characters may follow.
        constexpr std::string_view binary = "BINARY";
        // The value is cut to six characters and may be shorter: "BIN" and "BINARY2" pass, "BINX"
        // doesn't.
        return binary.starts_with(value->view().substr(0, binary.size()))
                   ? PJL_OK
                   : PJL_UNSUPPORTED_LANGUAGE;
    }
    if (!modifier.is("LPARM"))
        return PJL_UNSUPPORTED_MODIFIER;
    if (!value || value->type != PJLTKN_WORD)
        return PJL_MODIFIER_WITHOUT_VALUE;
    parsed.personality = personality_of(*value);
    if (!parsed.personality)
        return PJL_UNSUPPORTED_LANGUAGE;
    // In "DEFAULT LPARM:PCL PITCH=10" position goes from 1 to 2, and the parameters begin at token
    // 3, PITCH.
    ++position;
    parsed.parameters = tokens.subspan(position + 1);
    return PJL_OK;
}

int check_parameters(const PJLcommand &command, std::span<PJLtoken> tokens, PJLline &parsed)
{
    bool has_modifier = false, has_option = false;
    int count = static_cast<int>(tokens.size());
    for (int position = 1; position < count; ++position) {
        const PJLtoken &token = tokens[position];
        // maxtkn and mintkn count the command and its modifier too: a maxtkn of 3 refuses a token
        // at position 3.
        if (position >= command.maxtkn)
            return PJL_SYNTAX;
        if (token.type == PJLTKN_MODIFIER) {
            if (!(command.cmdflags & PJL_MAY_HAVE_MODIFIER))
                return PJL_SYNTAX;
            if (has_modifier)
                return PJL_TWO_MODIFIERS;
            if (has_option)
                return PJL_MODIFIER_AFTER_OPTION;
            // A modifier must directly follow the command. The two checks above come first to give
            // a more exact code.
            if (position != 1)
                return PJL_SYNTAX;
            has_modifier = true;
            if (int error = read_modifier(tokens, position, parsed))
                return error;
        } else if (token.type == PJLTKN_OPTION) {
            if (position + 1 == count)
                return PJL_OPTION_WITHOUT_VALUE;
            has_option = true;
        }
    }
    // Counts parsed.parameters, not tokens, so LPARM and its language don't use up the one
    // parameter.
    if (command.cmdflags & PJL_ONE_PARAMETER && parsed.parameters.size() != 1)
        return parsed.parameters.empty() ? PJL_OPTION_MISSING : PJL_TOO_MANY_OPTIONS;
    if (command.cmdflags & PJL_NEEDS_OPTION && !has_option)
        return PJL_OPTION_MISSING;
    return count < command.mintkn ? PJL_SYNTAX : PJL_OK;
}

}  // namespace

bool PJLisPJLLine(std::string_view line)
{
    if (!line.starts_with(PJLmarker) || !line.ends_with('\n'))
        return false;
    std::string_view rest = line.substr(PJLmarker.size());
    // rest can't be empty: the line ends with an LF, which the marker doesn't contain. "@PJLX" is
    // refused here.
    return is_blank(rest[0]) || rest[0] == '\n' || rest.starts_with("\r\n");
}

int PJLparseLine(char *line, int length, std::span<const PJLcommand> commands, PJLline &parsed)
{
    tokenizer reader(line, length, parsed);
    if (int error = reader.read())
        return error;
    // A line with only the marker is valid. It leaves parsed.command untouched.
    if (!reader.count)
        return PJL_OK;

    std::span<PJLtoken> tokens(parsed.tokens, reader.count);
    // "SET=3" fails here, since read_word has already made SET an option.
    if (tokens[0].type != PJLTKN_WORD)
        return PJL_COMMAND_IS_NO_WORD;
    auto command = std::ranges::find(commands, tokens[0].view(), &PJLcommand::name);
    if (command == commands.end())
        return PJL_UNKNOWN_COMMAND;
    parsed.parameters = tokens.subspan(1);
    int error = check_parameters(*command, tokens, parsed);
    // Set last, so a line with an error yields no command, though parameters and personality may
    // have changed by then. It points into the caller's table, which must outlive parsed.
    if (!error)
        parsed.command = &*command;
    return error;
}
