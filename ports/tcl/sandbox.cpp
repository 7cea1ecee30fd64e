// sandbox.cpp: the program that interprets the command shell's scripts.
//
// Print jobs may carry scripts, and Tcl's safe mode alone keeps them neither from reading the
// environment nor from ending the process, by using up its memory or its stack. So they run in this
// process, which has an empty environment and can open nothing. When it ends, or is stopped for
// taking too long, the printer starts another.
#include <csignal>
#include <cstdlib>
#include <deque>
#include <utility>

#include <sys/prctl.h>
#include <sys/resource.h>
#include <tcl.h>
#include <unistd.h>

#include "ports/tcl/messages.h"

namespace {

constexpr int printer = STDIN_FILENO;  // the socket that leads to it
constexpr rlim_t memory_limit = 256 * 1024 * 1024;
constexpr int recursion_limit = 200;

// Keeps the commands that compute, and removes those that do I/O or wait.
constexpr char keep_the_language[] = R"(
    foreach name {::oo ::zlib ::tcl::unsupported ::tcl::binary ::tcl::chan ::tcl::clock
            ::tcl::encoding ::tcl::file ::tcl::zlib} {
        catch {namespace delete $name}
    }
    foreach name {hostname library loaded nameofexecutable script sharedlibextension} {
        rename ::tcl::info::$name {}
    }
    foreach name [info commands ::tcl::*] {rename $name {}}
    foreach name [info commands] {
        if {$name ni {append apply array break catch concat continue dict error eval expr for
                foreach format global if incr info join lappend lassign lindex linsert list llength
                lmap lrange lrepeat lreplace lreverse lsearch lset lsort namespace proc regexp
                regsub rename return scan set split string subst switch tailcall throw time try
                unset uplevel upvar variable while}} {
            rename $name {}
        }
    }
    unset name
)";

Tcl_Interp *interpreter;
std::deque<std::string> bound;  // names of the printer's commands, each the data of its Tcl command
std::string pending;            // the stream's unfinished command

std::string text_of(Tcl_Obj *object)
{
    int length;
    const char *text = Tcl_GetStringFromObj(object, &length);
    return {text, static_cast<std::size_t>(length)};
}

tcl_message receive()
{
    tcl_message message;
    auto patience = tcl_endless_patience;
    if (!tcl_receive(printer, message, patience))
        std::_Exit(0);  // the printer is off
    return message;
}

void send(const tcl_message &message)
{
    auto patience = tcl_endless_patience;
    if (!tcl_send(printer, message, patience))
        std::_Exit(0);
}

void send_done(int code)
{
    tcl_message done{tcl_message_kind::done,
                     {code == TCL_OK ? "ok" : "error", text_of(Tcl_GetObjResult(interpreter))}};
    if (!tcl_message_fits(done))
        done.words = {"error", "The result is too long"};
    Tcl_ResetResult(interpreter);
    send(done);
}

void eval(const std::string &script)
{
    send_done(
        Tcl_EvalEx(interpreter, script.data(), static_cast<int>(script.size()), TCL_EVAL_GLOBAL));
}

// Whether the text is to run now: it must end in a terminator, and stand in no open bracket.
bool is_complete(const std::string &text)
{
    return (text.ends_with('\n') || text.ends_with(';')) && Tcl_CommandComplete(text.c_str());
}

bool is_in_quotes(const std::string &text)
{
    return !Tcl_CommandComplete(text.c_str()) && Tcl_CommandComplete((text + '"').c_str());
}

void feed(const std::string &text)
{
    pending += text;
    bool forced = pending.ends_with('\0');
    if (forced)
        pending.pop_back();
    if (forced || is_complete(pending)) {
        std::string script = std::exchange(pending, {});
        bool is_blank = script.find_first_not_of("; \t\r\n") == std::string::npos;
        if (!is_blank)
            return eval(script);
    }
    send({tcl_message_kind::done, {is_in_quotes(pending) ? "in quotes" : "incomplete", ""}});
}

// Asks the printer to run one of its commands.
int call_printer(void *name, Tcl_Interp *, int count, Tcl_Obj *const words[])
{
    tcl_message call{tcl_message_kind::call, {*static_cast<std::string *>(name)}};
    for (int i = 1; i < count; ++i)
        call.words.push_back(text_of(words[i]));
    if (!tcl_message_fits(call)) {
        Tcl_SetObjResult(interpreter, Tcl_NewStringObj("The arguments are too long", -1));
        return TCL_ERROR;
    }
    send(call);
    for (;;) {
        tcl_message message = receive();
        if (message.kind == tcl_message_kind::eval) {
            eval(message.words[0]);
            continue;
        }
        const auto &result = message.words[1];
        Tcl_SetObjResult(interpreter,
                         Tcl_NewStringObj(result.data(), static_cast<int>(result.size())));
        return message.words[0] == "ok" ? TCL_OK : TCL_ERROR;
    }
}

void bind(const std::vector<std::string> &names)
{
    for (const auto &name : names)
        Tcl_CreateObjCommand(interpreter, name.c_str(), call_printer, &bound.emplace_back(name),
                             nullptr);
}

void limit(__rlimit_resource resource, rlim_t value)
{
    rlimit both{.rlim_cur = value, .rlim_max = value};
    setrlimit(resource, &both);
}

void give_up_the_host()
{
    limit(RLIMIT_AS, memory_limit);
    limit(RLIMIT_CORE, 0);
    limit(RLIMIT_FSIZE, 0);
    limit(RLIMIT_NOFILE, printer + 1);
}

}  // namespace

int main()
{
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    setsid();  // the terminal's signals are for the printer
    Tcl_FindExecutable(nullptr);
    interpreter = Tcl_CreateInterp();
    Tcl_SetRecursionLimit(interpreter, recursion_limit);
    if (Tcl_MakeSafe(interpreter) != TCL_OK || Tcl_Eval(interpreter, keep_the_language) != TCL_OK)
        return EXIT_FAILURE;
    Tcl_ResetResult(interpreter);
    give_up_the_host();

    for (;;) {
        tcl_message message = receive();
        if (message.kind == tcl_message_kind::bind)
            bind(message.words);
        else if (message.kind == tcl_message_kind::feed)
            feed(message.words[0]);
        else
            eval(message.words[0]);
    }
}
