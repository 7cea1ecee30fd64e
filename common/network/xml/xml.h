// xml.h: XML documents of web services: reads them into a tree of elements, and writes them.
//
// Elements are known by namespace and local name; which prefixes a client chooses doesn't matter.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

// --- reading

struct xml_name {
    std::string_view name_space;  // a URI; empty for none
    std::string_view local;

    bool operator==(const xml_name &) const = default;
};

struct xml_element_t {
    struct item {
        std::string name_space, local, value;
    };
    struct declaration {
        std::string prefix, name_space;
    };

    std::string name_space, local;
    std::string text;              // the element's own, without the white space around it
    std::vector<item> attributes;  // one without a prefix has no namespace
    std::vector<declaration> declarations;
    xml_element_t *parent = nullptr;
    std::vector<std::unique_ptr<xml_element_t>> children;

    bool is(const xml_name &name) const { return name == xml_name{name_space, local}; }
    // The first child of that name, or null.
    const xml_element_t *child(const xml_name &name) const;
    // The text of a child, or empty.
    std::string_view child_text(const xml_name &name) const;
    // Null when there is none.
    const std::string *attribute(const xml_name &name) const;
    // For a text that is a qualified name, such as "wsdp:Device". An undeclared prefix gives an
    // empty namespace.
    xml_name resolve(std::string_view qualified) const;
};

using xml_tree = std::unique_ptr<xml_element_t>;

// The root element. Null for what isn't one whole, well-formed document, or has a document type, or
// elements nested more than 100 deep, or a namespace of more than 256 bytes or with control
// characters. The caller limits the length.
xml_tree parseXmlBuffer(std::string_view document);

// The first one in the document's order, `tree` itself included. Null when there is none, or no
// tree.
const xml_element_t *getFirstElementByTagname(const xml_element_t *tree, const xml_name &name);

// The words of a text that lists several, with white space between them.
std::vector<std::string_view> xml_words(std::string_view text);

// --- writing

struct xml_attribute {
    std::string_view name;  // with its prefix; a namespace is declared as "xmlns:scan"
    std::string_view value;
};

// Writes one line without white space. Names are written as they are given, texts are escaped.
//
//     xml_writer document;
//     document.element("scan:ScannerStatus", {{"xmlns:scan", scan_namespace}}, [&] {
//         document.element("scan:Age", 3);
//     });
//     send(document.text());
class xml_writer {
public:
    using attributes = std::initializer_list<xml_attribute>;

    // Begins with the XML declaration.
    xml_writer();
    // xml_writer{xml_writer::fragment} begins without it, for text that goes to add_markup().
    enum part { fragment };
    explicit xml_writer(part) {}

    void begin(std::string_view name, attributes attributes = {});
    void end(std::string_view name);

    // The content is a text, an integer, or a function that writes what stands inside.
    template <typename T>
    void element(std::string_view name, attributes attributes, const T &content)
    {
        begin(name, attributes);
        if constexpr (std::is_invocable_v<T>)
            content();
        else if constexpr (std::is_integral_v<T>)
            add(std::to_string(content));
        else
            add(content);
        end(name);
    }
    template <typename T>
    void element(std::string_view name, const T &content)
    {
        element(name, {}, content);
    }

    // Text within the current element.
    void add(std::string_view text);
    // Markup, unchanged.
    void add_markup(std::string_view markup) { text_ += markup; }

    const std::string &text() const { return text_; }

private:
    std::string text_;
};
