#include "interpreter/pjl/pjl_parser.h"

#include <algorithm>

#include "interpreter/pjl/pjl_codes.h"

namespace {

constexpr std::string_view marker = "@PJL";

bool isBlank(char c)
{
    return c == ' ' || c == '\t';
}
bool isDigit(char c)
{
    return c >= '0' && c <= '9';
}
bool isUpper(char c)
{
    return c >= 'A' && c <= 'Z';
}
bool isLower(char c)
{
    return c >= 'a' && c <= 'z';
}

// Also what 8-bit character sets and the upper end of ASCII add to words.
bool isExtended(char c)
{
    unsigned char code = c;
    return code >= '{';
}

// A control character that no line may hold.
bool isIllegal(char c)
{
    unsigned char code = c;
    return code < ' ' && !isBlank(c) && c != '\r' && c != '\n';
}

bool inNumber(char c)
{
    return isDigit(c) || c == '+' || c == '.' || c == '-';
}

bool inWord(char c)
{
    return isUpper(c) || isLower(c) || isDigit(c) || isExtended(c) || c == '-';
}

PJLtokenType typeOf(char first)
{
    if (first == '"')
        return PJLTKN_STRING;
    if (inNumber(first))
        return PJLTKN_NUMBER;
    if (first == '@')
        return PJLTKN_AT;
    return isUpper(first) || isLower(first) ? PJLTKN_WORD : PJLTKN_OTHER;
}

// Reads the tokens of one line. Its last character is always an LF, where every token ends.
class tokenizer {
public:
    tokenizer(char *line, int length, PJLline &parsed)
        : at(line + marker.size()), end(line + length), tokens(parsed.tokens)
    {
    }

    int read();
    int count = 0;

private:
    int skipCarriageReturns();
    int readToken();
    int readString(PJLtoken &token);
    int readNumber(PJLtoken &token);
    int readWord(PJLtoken &token);
    int readToEnd(PJLtoken &token);
    int readRest();
    int markWord();
    int take(PJLtoken &token);

    char *at;
    char *const end;
    PJLtoken *const tokens;
};

void fail(PJLtoken &token, int error)
{
    if (!token.error)
        token.error = error;
}

// A CR counts for nothing, but only before another or the LF.
int tokenizer::skipCarriageReturns()
{
    for (; *at == '\r'; ++at)
        if (at[1] != '\r' && at[1] != '\n')
            return PJL_BAD_WORD;
    return isIllegal(*at) ? PJL_ILLEGAL_CHARACTER : PJL_OK;
}

int tokenizer::read()
{
    while (count < MAXPJLTOKENS) {
        if (int error = skipCarriageReturns())
            return error;
        if (*at == '\n')
            return PJL_OK;
        int error = PJL_OK;
        if (isBlank(*at))
            ++at;
        else if (*at == ':' || *at == '=')
            error = markWord();
        else
            error = readToken();
        if (error)
            return error;
    }
    return PJL_OK;
}

// A colon or an equals sign with blanks before it belongs to the word that it follows.
int tokenizer::markWord()
{
    if (count < 2 || tokens[count - 1].type != PJLTKN_WORD)
        return PJL_SYNTAX;
    tokens[count - 1].type = *at++ == ':' ? PJLTKN_MODIFIER : PJLTKN_OPTION;
    return PJL_OK;
}

int tokenizer::readToken()
{
    PJLtoken &token = tokens[count];
    token = {at, 0, typeOf(*at), PJL_OK, false};
    switch (token.type) {
    case PJLTKN_STRING:
        return readString(token);
    case PJLTKN_NUMBER:
        return readNumber(token);
    case PJLTKN_WORD:
        return readWord(token);
    default:
        return readToEnd(token);
    }
}

int tokenizer::take(PJLtoken &token)
{
    ++count;
    return token.error;
}

int tokenizer::readString(PJLtoken &token)
{
    for (++at; *at != '"'; ++at) {
        if (int error = skipCarriageReturns())
            return error;
        if (*at == '\n')
            return PJL_OPEN_STRING;
    }
    token.length = static_cast<int>(++at - token.text);
    return take(token);
}

int tokenizer::readNumber(PJLtoken &token)
{
    for (;; ++at) {
        if (int error = skipCarriageReturns())
            return error;
        if (isBlank(*at) || *at == '\n')
            break;
        if (!inNumber(*at))
            fail(token, PJL_BAD_NUMBER);
        if (*at == '.' && token.hasPoint)
            fail(token, PJL_TWO_POINTS);
        token.hasPoint |= *at == '.';
        ++token.length;
    }
    if (token.text[0] == '.')
        fail(token, PJL_NUMBER_STARTS_WITH_POINT);
    if (token.length == 1 && !isDigit(token.text[0]))
        fail(token, PJL_NUMBER_WITHOUT_DIGIT);
    return take(token);
}

int tokenizer::readWord(PJLtoken &token)
{
    for (;; ++at) {
        if (int error = skipCarriageReturns())
            return error;
        if (isBlank(*at) || *at == ':' || *at == '=' || *at == '\n')
            break;
        if (!inWord(*at))
            fail(token, PJL_BAD_WORD);
        if (isLower(*at))
            *at += 'A' - 'a';
        ++token.length;
    }
    bool isMarked = *at == ':' || *at == '=';
    if (isMarked)
        token.type = *at++ == ':' ? PJLTKN_MODIFIER : PJLTKN_OPTION;
    bool takesRest = !isMarked && count == 0 && (token.is("COMMENT") || token.is("ECHO"));
    int error = take(token);
    return error || !takesRest ? error : readRest();
}

int tokenizer::readToEnd(PJLtoken &token)
{
    for (; *at != '\n'; ++at) {
        if (int error = skipCarriageReturns())
            return error;
        if (*at == '\n')
            break;
        ++token.length;
    }
    return take(token);
}

// The text after ECHO or COMMENT keeps the CR of its line end.
int tokenizer::readRest()
{
    while (isBlank(*at))
        ++at;
    if (*at == '\n' || (*at == '\r' && at + 2 == end))
        return PJL_OK;
    PJLtoken &token = tokens[count];
    token = {at, static_cast<int>(end - 1 - at), PJLTKN_REST, PJL_OK, false};
    for (; at != end - 1; ++at) {
        if (*at == '\n')
            return PJL_GENERAL;
        if (*at == '\r' && at[1] != '\n')
            return PJL_BAD_WORD;
        if (isIllegal(*at))
            fail(token, PJL_ILLEGAL_CHARACTER);
    }
    return take(token);
}

// Whether the text is the beginning of the name.
bool begins(std::string_view name, const PJLtoken &text)
{
    return name.starts_with(text.view());
}

int personalityOf(const PJLtoken &word)
{
    if (begins("PCL", word))
        return EMULATION_PCL;
    if (begins("POSTSCRIPT", word))
        return EMULATION_POSTSCRIPT;
    if (begins("PDF", word))
        return EMULATION_PDF;
    return begins("BRIVAN", word) ? EMULATION_BRIVAN : 0;
}

// FORMAT:BINARY stays among the parameters; LPARM:language is taken out of them.
int readModifier(std::span<PJLtoken> tokens, int &position, PJLline &parsed)
{
    const PJLtoken &modifier = tokens[position];
    const PJLtoken *value =
        position + 1 < static_cast<int>(tokens.size()) ? &tokens[position + 1] : nullptr;
    if (modifier.is("FORMAT")) {
        if (!value)
            return PJL_MODIFIER_WITHOUT_VALUE;
        return begins("BINARY", {value->text, std::min(value->length, 6), {}, 0, false})
                   ? PJL_OK
                   : PJL_UNSUPPORTED_LANGUAGE;
    }
    if (!modifier.is("LPARM"))
        return PJL_UNSUPPORTED_MODIFIER;
    if (!value || value->type != PJLTKN_WORD)
        return PJL_MODIFIER_WITHOUT_VALUE;
    parsed.personality = personalityOf(*value);
    if (!parsed.personality)
        return PJL_UNSUPPORTED_LANGUAGE;
    ++position;
    parsed.parameters = tokens.subspan(position + 1);
    return PJL_OK;
}

int checkParameters(const PJLcommand &command, std::span<PJLtoken> tokens, PJLline &parsed)
{
    bool hasModifier = false, hasOption = false;
    int count = static_cast<int>(tokens.size());
    for (int position = 1; position < count; ++position) {
        const PJLtoken &token = tokens[position];
        if (position >= command.maxtkn)
            return PJL_SYNTAX;
        if (token.type == PJLTKN_MODIFIER) {
            if (!(command.cmdflags & PJL_MAY_HAVE_MODIFIER))
                return PJL_SYNTAX;
            if (hasModifier)
                return PJL_TWO_MODIFIERS;
            if (hasOption)
                return PJL_MODIFIER_AFTER_OPTION;
            if (position != 1)
                return PJL_SYNTAX;
            hasModifier = true;
            if (int error = readModifier(tokens, position, parsed))
                return error;
        } else if (token.type == PJLTKN_OPTION) {
            if (position + 1 == count)
                return PJL_OPTION_WITHOUT_VALUE;
            hasOption = true;
        }
    }
    if (command.cmdflags & PJL_ONE_PARAMETER && parsed.parameters.size() != 1)
        return parsed.parameters.empty() ? PJL_OPTION_MISSING : PJL_TOO_MANY_OPTIONS;
    if (command.cmdflags & PJL_NEEDS_OPTION && !hasOption)
        return PJL_OPTION_MISSING;
    return count < command.mintkn ? PJL_SYNTAX : PJL_OK;
}

}  // namespace

bool PJLisPJLLine(std::string_view line)
{
    if (line.size() < 5 || !line.starts_with(marker) || line.back() != '\n')
        return false;
    return isBlank(line[4]) || line[4] == '\n' || line.substr(4).starts_with("\r\n");
}

int PJLparseLine(char *line, int length, std::span<const PJLcommand> commands, PJLline &parsed)
{
    tokenizer reader(line, length, parsed);
    if (int error = reader.read())
        return error;
    if (!reader.count)
        return PJL_OK;

    std::span<PJLtoken> tokens(parsed.tokens, reader.count);
    if (tokens[0].type != PJLTKN_WORD)
        return PJL_COMMAND_IS_NO_WORD;
    auto command = std::ranges::find(commands, tokens[0].view(), &PJLcommand::name);
    if (command == commands.end())
        return PJL_UNKNOWN_COMMAND;
    parsed.parameters = tokens.subspan(1);
    int error = checkParameters(*command, tokens, parsed);
    if (!error)
        parsed.command = &*command;
    return error;
}
