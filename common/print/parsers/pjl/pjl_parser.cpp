#include "common/print/parsers/pjl/pjl_parser.h"

#include <cctype>
#include <cstring>

#include "common/base/debug/dbg.h"
#include "common/base/memory/memory.h"
#include "common/print/parsers/pjl/pjl_commands.h"
#include "common/print/parsers/support/parser_input.h"
#include "common/print/parsers/support/parser_thread.h"
#include "common/system/pipes/connect_mgr.h"

namespace {

constexpr std::string_view pjl_prefix = "@PJL";
constexpr std::size_t longest_line = 1024;

constexpr parser_language languages[] = {{"PJL", pjl_prefix}, {"PJL", universal_exit_language}};
constexpr parser_identity identity{"PJLPar", "PJL", PJLPARSERID, languages, 8192};

struct {
    parser_thread thread;
    std::uint8_t input[1024];
} parser;

// The PJL up to the next document.
class pjl_session {
public:
    explicit pjl_session(IOReg &pipe) : pipe_{pipe}, input_{pipe, parser.input} {}

    void run()
    {
        while (find_line()) {
            pjl_outcome outcome = pjl_execute(read_line(), pipe_.pjl);
            answer(outcome.answer);
            if (!outcome.language.empty())
                return enter_language(outcome.language);
        }
    }

private:
    // Others may have the parsers until the host goes on. The pipe keeps its settings meanwhile.
    bool find_line()
    {
        while (input_.has_more()) {
            if (std::isspace(input_.peek(1)[0]))
                input_.skip(1);
            else if (!input_.accept(universal_exit_language))
                return input_.accept(pjl_prefix);
        }
        return false;
    }

    // Some drivers end their last line with the exit language alone. A line that is too long or
    // has no end counts as empty.
    std::string read_line()
    {
        std::string line;
        while (!input_.accept("\n") && !input_.starts_with(universal_exit_language)) {
            byte_span next = input_.take(1);
            if (next.empty())
                return {};
            if (line.size() <= longest_line)
                line += static_cast<char>(next[0]);
        }
        return line.size() <= longest_line ? line : std::string{};
    }

    // A host that has left one answer unread gets no more.
    void answer(std::string_view text)
    {
        auto size = static_cast<std::uint32_t>(text.size());
        void *copy = host_reads_ && size > 0 ? mem_malloc(size) : nullptr;
        if (!copy)
            return;
        std::memcpy(copy, text.data(), size);
        host_reads_ = pipe_write_briefly(&pipe_, copy, size) > 0;
    }

    void enter_language(const std::string &name)
    {
        if (connmgr_select_language(&pipe_, name.c_str()) == 0)
            return;
        dbg_printf("PJL: unknown language %s, flushing\n", name.c_str());
        connmgr_pass_over(&pipe_);
    }

    IOReg &pipe_;
    parser_input input_;
    bool host_reads_ = true;
};

}  // namespace

void pjl_parser_init()
{
    parser.thread.start(identity, [](IOReg &pipe) {
        pjl_session{pipe}.run();
        return 0;
    });
}
