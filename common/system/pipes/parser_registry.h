// parser_registry.h: which parser takes the data that a pipe brings.
#pragma once

#include <optional>

#include "common/system/pipes/connect_mgr.h"

struct registered_parser : connmgr_parser_reg_t {
    registered_parser *next = nullptr;

    // Empty for a parser that is only chosen by its name.
    std::string_view signature() const;
    bool takes_commands() const { return has_command != nullptr; }
    // Whether the parser needs no more data than this to begin.
    bool can_begin(std::string_view data) const;
};

// Null when nobody takes it, and nullopt while more data may tell. `is_all` says that none will
// come.
std::optional<const registered_parser *> find_parser(pipe_type type, std::string_view data,
                                                     bool is_all);
const registered_parser *find_parser_by_name(pipe_type type, std::string_view name);
