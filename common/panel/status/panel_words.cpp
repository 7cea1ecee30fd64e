#include "common/panel/status/panel_words.h"

#include <algorithm>
#include <iterator>

#include "common/base/text/str.h"

namespace {

constexpr std::string_view words[] = {
#define WORD(name, text) text,
#include "common/panel/status/panel_word_list.inc"
#undef WORD
    "end of array",  // word_unknown
};

}  // namespace

panel_word status_word_index(std::string_view word)
{
    constexpr std::size_t most_digits = 4;
    auto known = std::ranges::find(words, word);
    if (known != std::end(words))
        return static_cast<panel_word>(known - words);
    const auto number = str_to_number<std::uint16_t>(word);
    const bool is_plain = number && word[0] != '0' && word.size() <= most_digits;
    return is_plain ? static_cast<panel_word>(*number) : word_unknown;
}

const char *panel_word_text(panel_word word)
{
    return words[std::min<std::size_t>(word, word_unknown)].data();
}
