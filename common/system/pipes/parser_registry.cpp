/*
 * Keeps the registered parsers in one linked list and answers from it which of them takes a pipe's
 * data. A parser matches by the pipe's type and then by the signature that the data starts with,
 * or by its name. connmgr_register_parser() only appends, so pointers into the list stay valid,
 * and of parsers that match equally well the one registered first wins.
 */
#include "common/system/pipes/parser_registry.h"

#include "common/base/memory/memory.h"
#include "common/system/pipes/pipe.h"

namespace {

// Page data doesn't hold so many given bytes by chance.
constexpr std::size_t sure_signature_size = 7;

constexpr std::size_t usb_packet_size = 64;  // the smallest; others are multiples

registered_parser *parsers = nullptr;

template <typename Condition>
const registered_parser *first_parser(pipe_type type, Condition condition)
{
    const registered_parser *p = parsers;
    while (p && (p->PipeType != type || !condition(*p)))
        p = p->next;
    return p;
}

bool has_signature(const registered_parser &p, std::string_view data)
{
    // starts_with() is true for an empty signature, so a parser without one would otherwise match
    // all data.
    return !p.signature().empty() && data.starts_with(p.signature());
}

// Whether a document or command begins here, in the middle of other data.
bool begins_surely(pipe_type type, std::string_view data)
{
    return first_parser(type, [=](const registered_parser &p) {
        return has_signature(p, data) &&
               (p.is_document ? p.is_document(data) : p.signature().size() >= sure_signature_size);
    });
}

}  // namespace

std::string_view registered_parser::signature() const
{
    return CompareString ? std::string_view{CompareString, CmpStringSize} : std::string_view{};
}

// A longer command than can be held is begun all the same.
bool registered_parser::can_begin(std::string_view data) const
{
    return !takes_commands() || data.size() >= pipe_look_ahead || has_command(data);
}

// Prefers the longest signature.
std::optional<const registered_parser *> find_parser(pipe_type type, std::string_view data,
                                                     bool is_all)
{
    const registered_parser *best = nullptr;
    for (const registered_parser *p = parsers; p; p = p->next) {
        const std::string_view signature = p->signature();
        if (signature.empty() || p->PipeType != type)
            continue;
        // The data fits as far as it goes, so the answer waits even if a shorter signature already
        // matches. With signatures "ABC" and "ABCDE", the data "ABCD" gives nullopt, or the parser
        // of "ABC" when is_all is set.
        if (data.size() < signature.size() && signature.starts_with(data) && !is_all)
            return std::nullopt;
        if (data.starts_with(signature) && (!best || signature.size() > best->signature().size()))
            best = p;
    }
    if (best && !is_all && !best->can_begin(data))
        return std::nullopt;
    return best;
}

const registered_parser *find_parser_by_name(pipe_type type, std::string_view name)
{
    return first_parser(type, [=](const registered_parser &p) { return p.ParseString == name; });
}

bool connmgr_knows_signature(const IOReg *pipe, std::string_view data)
{
    return first_parser(pipe->type,
                        [=](const registered_parser &p) { return has_signature(p, data); });
}

std::size_t connmgr_find_new_job(IOReg *pipe, std::string_view data, unsigned ignored)
{
    if (pipe->control(pipe, pipe_port_id, nullptr) != port_usb)
        return data.npos;
    // Only multiples of 64 are tried: with `ignored` at 1 and 200 bytes of data, these are 64, 128
    // and 192.
    for (std::size_t at = ignored * usb_packet_size; at < data.size(); at += usb_packet_size) {
        if (begins_surely(pipe->type, data.substr(at)))
            return at;
    }
    return data.npos;
}

int connmgr_register_parser(const connmgr_parser_reg_t *parser)
{
    // The record is copied, so the caller's may be temporary, but the texts it points to must
    // stay.
    auto *added = new (mem_system) registered_parser{*parser};
    if (!added)
        return -1;
    registered_parser **place = &parsers;
    while (*place)
        place = &(*place)->next;
    *place = added;
    return 0;
}
