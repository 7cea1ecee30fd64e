// language_search.h: finds the next document or command in a pipe's data, and its parser.
//
// Data that no parser knows is passed over up to the next universal exit language, or a long pause;
// over USB also up to the next document (see connmgr_find_new_job()). The rest of a cancelled or
// damaged job ends only with the exit language, since a document in it may belong to it.
#pragma once

#include "common/system/pipes/parser_registry.h"
#include "common/system/pipes/pipe.h"

enum class sought_data : std::uint8_t {
    any_language,
    given_language,  // that of parser(): chosen by its name, or found when the parser had no time
    next_page,       // of a host that has lost its turn behind a whole page
    end_of_unknown,  // of data that no parser knows
    end_of_rest,     // of a cancelled or damaged job
};

enum class search_result : std::uint8_t {
    needs_more,  // data, to tell the language
    look_again,  // something was dropped, inflated or put before the rest
    found,       // parser() takes the data
    unknown,     // nobody does. Look again: its end may have come
};

class language_search {
public:
    // The port has connected the pipe.
    void begin(const connmgr_pipe &pipe);
    // Drops what may stand between two jobs or commands.
    void drop_padding(connmgr_pipe &pipe) const;
    // Looks at what is held. `is_all` says that no more will come.
    search_result look(connmgr_pipe &pipe, bool is_all);
    // After so long another job comes, even if nothing marks where it begins.
    void end_long_pause();
    // The parser had no time, and gets the data later.
    void keep_parser() { sought_ = sought_data::given_language; }
    // The parser has ended, and pipe.report says how. Returns false when the rest is passed over.
    bool go_on(connmgr_pipe &pipe);

    sought_data sought() const { return sought_; }
    // Has the pipe, or gets it next.
    const registered_parser &parser() const { return *parser_; }

private:
    void pass_over();
    search_result find_end(connmgr_pipe &pipe);
    search_result find_gzip(connmgr_pipe &pipe, bool is_all);
    search_result find_next_page(connmgr_pipe &pipe, bool is_all);

    sought_data sought_ = sought_data::any_language;
    const registered_parser *parser_ = nullptr;
    bool may_be_gzip_ = false;      // what comes next
    bool follows_job_ = false;      // so damaged data belongs to that
    bool is_page_guessed_ = false;  // see find_next_page()
};
