#include "common/panel/status/panel_words.h"

#include <algorithm>
#include <charconv>
#include <iterator>

namespace {

constexpr std::string_view words[] = {
#define WORD(name, text) text,
#include "common/panel/status/panel_word_list.inc"
#undef WORD
    "end of array",
};

}  // namespace

panel_word status_word_index(std::string_view word)
{
    constexpr std::size_t most_digits = 4;
    auto known = std::ranges::find(words, word);
    if (known != std::end(words))
        return static_cast<panel_word>(known - words);
    std::uint16_t number;
    const char *end = word.data() + word.size();
    auto [rest, error] = std::from_chars(word.data(), end, number);
    bool is_number = error == std::errc{} && rest == end && word[0] != '0';
    return is_number && word.size() <= most_digits ? static_cast<panel_word>(number) : word_unknown;
}

const char *panel_word_text(panel_word word)
{
    return words[std::min<std::size_t>(word, word_unknown)].data();
}
