/*
 * Builds a tree from a document in a single run of expat, whose handlers share one `reading`
 * through the user data pointer. The start of an element hangs it below `current` and steps down
 * into it, text is appended to it, and its end trims that text and steps back up. A refusal stops
 * the parser, so the parse fails and the partial tree is freed with the state. The lookups return
 * pointers and views into the finished tree, which must outlive them.
 */
#include <utility>

#include <expat.h>

#include "common/network/log/net_log.h"
#include "common/network/web/markup.h"
#include "common/network/xml/xml.h"

namespace {

constexpr char separator = '\n';  // in no URI, and no name
// The root counts as 1, so 100 nested elements pass and the 101st is refused.
constexpr int deepest = 100;
constexpr std::size_t longest_namespace = 256;  // each element keeps its own copy
constexpr std::string_view white = " \t\r\n";

struct reading {
    XML_Parser parser;
    // Owns the whole tree, while `current` just points into it and is null before the root begins
    // and after it ends.
    xml_tree root{};
    xml_element_t *current = nullptr;
    std::vector<xml_element_t::declaration> declarations{};  // of the element that begins next
    int depth = 0;
    bool is_refused = false;  // expat may call a few more handlers after that
};

reading &state_of(void *data)
{
    return *static_cast<reading *>(data);
}

void refuse(reading &state)
{
    state.is_refused = true;
    // XML_FALSE means that parsing can't be resumed, which makes XML_Parse() return an error.
    XML_StopParser(state.parser, XML_FALSE);
}

xml_name split(std::string_view expanded)
{
    // With namespaces on, expat joins URI and local name by the separator: "urn:a\nr" gives
    // {"urn:a", "r"}. A name without a namespace has no separator and comes as "r" alone. Both
    // results are views into expat's string.
    std::size_t end = expanded.find(separator);
    if (end == expanded.npos)
        return {{}, expanded};
    return {expanded.substr(0, end), expanded.substr(end + 1)};
}

xml_element_t::item make_item(const xml_name &name, std::string_view value)
{
    return {std::string{name.name_space}, std::string{name.local}, std::string{value}};
}

void declare_prefix(void *data, const char *prefix, const char *uri)
{
    reading &state = state_of(data);
    // Expat passes a null prefix for a default namespace and a null URI for xmlns=''. Both are
    // stored as empty strings, which resolve() relies on.
    std::string name_space{uri ? uri : ""};
    if (name_space.size() > longest_namespace || !markup_is_printable(name_space))
        refuse(state);
    state.declarations.push_back({prefix ? prefix : "", std::move(name_space)});
}

void startElementHandler(void *data, const char *name, const char **attributes)
{
    reading &state = state_of(data);
    if (state.is_refused)
        return;
    if (++state.depth > deepest) {
        NET_LOG(LOG_INFO, "xmlParser: Stack Full!\n");
        refuse(state);
        return;
    }
    auto element = std::make_unique<xml_element_t>();
    auto [name_space, local] = split(name);
    element->name_space = name_space;
    element->local = local;
    // Names and values alternate in one array that ends with a null pointer.
    for (; *attributes; attributes += 2)
        element->attributes.push_back(make_item(split(attributes[0]), attributes[1]));
    // Expat reports declarations before the element that carries them. Taking them out here leaves
    // the list empty, so the next element doesn't get them as well.
    element->declarations = std::exchange(state.declarations, {});
    element->parent = state.current;
    // Taken before the move, which leaves `element` null. The address stays valid when the list of
    // children grows, since that moves the owning pointers and not the elements.
    xml_element_t *added = element.get();
    if (state.current)
        state.current->children.push_back(std::move(element));
    else
        state.root = std::move(element);
    state.current = added;
}

void endElementHandler(void *data, const char *)
{
    reading &state = state_of(data);
    if (state.is_refused)
        return;
    --state.depth;
    std::string &text = state.current->text;
    // For " 8 " this cuts after index 1 and the next line cuts the first blank, leaving "8". In a
    // text of white space alone nothing is found, npos + 1 wraps to 0, and all of it is erased.
    text.erase(text.find_last_not_of(white) + 1);
    text.erase(0, text.find_first_not_of(white));
    state.current = state.current->parent;
}

// A text comes in pieces: expat begins a new one at each entity and line break.
void characterDataHandler(void *data, const char *characters, int length)
{
    reading &state = state_of(data);
    if (!state.is_refused && state.current)
        state.current->text.append(characters, static_cast<std::size_t>(length));
}

// Entities can only be declared there, so this also keeps out entity bombs and external files.
void begin_doctype(void *data, const char *, const char *, const char *, int)
{
    refuse(state_of(data));
}

const xml_element_t *find_below(const xml_element_t &tree, const xml_name &name)
{
    // Testing the element before its children, and each child's whole subtree before the next
    // child, gives the document's order. In a parsed tree the recursion is bounded by the limit on
    // depth.
    if (tree.is(name))
        return &tree;
    for (const auto &child : tree.children) {
        if (const xml_element_t *found = find_below(*child, name))
            return found;
    }
    return nullptr;
}

}  // namespace

xml_tree parseXmlBuffer(std::string_view document)
{
    std::unique_ptr<XML_ParserStruct, decltype(&XML_ParserFree)> parser{
        XML_ParserCreateNS(nullptr, separator), XML_ParserFree};
    if (!parser)
        return nullptr;
    reading state{.parser = parser.get()};
    // Expat keeps this address for its handlers, so `state` has to stay in place until the parse
    // is over.
    XML_SetUserData(state.parser, &state);
    XML_SetNamespaceDeclHandler(state.parser, declare_prefix, nullptr);
    XML_SetElementHandler(state.parser, startElementHandler, endElementHandler);
    XML_SetCharacterDataHandler(state.parser, characterDataHandler);
    XML_SetStartDoctypeDeclHandler(state.parser, begin_doctype);
    // XML_TRUE says that no more will follow, so an empty or unfinished document is an error here.
    // The length is passed as an int, hence the caller's limit.
    if (XML_Parse(state.parser, document.data(), static_cast<int>(document.size()), XML_TRUE) !=
        XML_STATUS_OK) {
        NET_LOG(LOG_INFO, "xmlParser: parse Error!\n");
        return nullptr;
    }
    // A member isn't moved from implicitly, so the move is spelled out. The root element keeps its
    // address, and the parent pointers to it stay right.
    return std::move(state.root);
}

const xml_element_t *getFirstElementByTagname(const xml_element_t *tree, const xml_name &name)
{
    // A view needn't end with a null character, which %s requires.
    std::string wanted{name.local};
    NET_LOG(LOG_DEBUG, "xmlParser: [%s]tagName = %s\n", __func__, wanted.c_str());
    if (!tree)
        NET_LOG(LOG_DEBUG, "xmlParser: [%s]root is NULL!\n", __func__);
    const xml_element_t *found = tree ? find_below(*tree, name) : nullptr;
    if (found)
        NET_LOG(LOG_DEBUG, "xmlParser: finded element tagName = %s\n", wanted.c_str());
    return found;
}

std::vector<std::string_view> xml_words(std::string_view text)
{
    std::vector<std::string_view> words;
    std::size_t begin = text.find_first_not_of(white);
    while (begin != text.npos) {
        std::size_t end = text.find_first_of(white, begin);
        // In "ab c" the last word has no white space after it, so `end` is npos; substr() clips
        // the excess length, and the search from npos finds nothing and ends the loop.
        words.push_back(text.substr(begin, end - begin));
        begin = text.find_first_not_of(white, end);
    }
    return words;
}

const xml_element_t *xml_element_t::child(const xml_name &name) const
{
    for (const auto &child : children) {
        if (child->is(name))
            return child.get();
    }
    return nullptr;
}

std::string_view xml_element_t::child_text(const xml_name &name) const
{
    const xml_element_t *found = child(name);
    // A missing child and one without text look the same here; child() tells them apart.
    return found ? std::string_view{found->text} : std::string_view{};
}

const std::string *xml_element_t::attribute(const xml_name &name) const
{
    for (const item &attribute : attributes) {
        if (name == xml_name{attribute.name_space, attribute.local})
            return &attribute.value;
    }
    return nullptr;
}

xml_name xml_element_t::resolve(std::string_view qualified) const
{
    std::size_t colon = qualified.find(':');
    bool has_prefix = colon != qualified.npos;
    std::string_view prefix = has_prefix ? qualified.substr(0, colon) : std::string_view{};
    std::string_view local = has_prefix ? qualified.substr(colon + 1) : qualified;
    // Goes from this element up to the root, so the nearest declaration of a prefix hides those
    // further out. A name without a prefix looks for the empty one, the default namespace.
    for (const xml_element_t *element = this; element; element = element->parent) {
        for (const declaration &declared : element->declarations) {
            if (declared.prefix == prefix)
                return {declared.name_space, local};
        }
    }
    return {{}, local};
}
