#include "interpreter/languages/pjl/pjl_commands.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "interpreter/languages/pjl/pjl.h"
#include "interpreter/languages/pjl/pjl_codes.h"
#include "interpreter/languages/pjl/pjl_files.h"
#include "interpreter/languages/pjl/pjl_node.h"
#include "interpreter/languages/pjl/pjl_parser.h"
#include "interpreter/languages/pjl/pjl_status.h"
#include "interpreter/languages/pjl/pjl_variables.h"
#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/events/event.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/options/option_manager.h"
#include "interpreter/runtime/time/timer.h"

namespace {

constexpr int longest_echo = 80;

int PJLcommentCMD(STnode *, int, std::span<PJLtoken>)
{
    return 0;
}

int PJLechoCMD(STnode *node, int, std::span<PJLtoken> parameters)
{
    PJLreply reply;
    if (parameters.empty())
        reply.add("@PJL ECHO\r\n\f");
    else
        reply.add("@PJL ECHO %.*s\r\n\f", std::min(parameters[0].length, longest_echo),
                  parameters[0].text);
    PJLoutMsg(node, reply);
    return 0;
}

// Jobs.

void clear_page_range_and_counts(IOchannel &channel)
{
    channel.firstPage = channel.lastPage = 0;
    channel.pagesQueued = channel.pagesCompleted = channel.pageCounter = 0;
}

void close_job(STnode *node)
{
    IOchannel &channel = *PJLinputChannel(node);
    clear_page_range_and_counts(channel);
    channel.inJob = 0;
    channel.jobName[0] = '\0';
    PJLstartEnvironment(node);
}

int set_job_name(IOchannel &channel, const PJLtoken &value)
{
    if (value.type != PJLTKN_STRING)
        return PJL_WRONG_TYPE;
    std::string_view name = value.view().substr(1, value.length - 2);
    std::size_t length = name.copy(channel.jobName, sizeof channel.jobName - 1);
    channel.jobName[length] = '\0';
    return length < name.size() ? PJL_TEXT_CUT : PJL_OK;
}

int set_page(std::int32_t &page, const PJLtoken &value)
{
    if (value.type != PJLTKN_NUMBER)
        return PJL_WRONG_TYPE;
    long number = std::strtol(value.text, nullptr, 10);
    if (number <= 0 || number > INT32_MAX)
        return PJL_OUT_OF_RANGE;
    page = static_cast<std::int32_t>(number);
    return PJL_OK;
}

int unlock_defaults(const PJLtoken &value)
{
    if (value.type != PJLTKN_NUMBER)
        return PJL_WRONG_TYPE;
    long password = std::strtol(value.text, nullptr, 10);
    if (password <= 0 || password > UINT16_MAX)
        return PJL_OUT_OF_RANGE;
    if (password != OMGetDefaultInt(OMPASSWORD, OMSYSTEM))
        return PJL_WRONG_PASSWORD;
    OMSetDefaultsUnlocked(1);
    return PJL_OK;
}

int set_job_option(IOchannel &channel, const PJLtoken &name, const PJLtoken &value)
{
    if (name.is("NAME"))
        return set_job_name(channel, value);
    if (name.is("PASSWORD"))
        return unlock_defaults(value);
    if (name.is("START"))
        return set_page(channel.firstPage, value);
    return name.is("END") ? set_page(channel.lastPage, value) : PJL_UNKNOWN_OPTION;
}

int PJLjobCMD(STnode *node, int, std::span<PJLtoken> parameters)
{
    IOchannel &channel = *PJLinputChannel(node);
    PJLlockDefaults();
    clear_page_range_and_counts(channel);
    channel.inputTimeout = PJLjobInputTimeout();
    channel.inJob = 1;
    for (; !parameters.empty(); parameters = parameters.subspan(2)) {
        int error = parameters.size() < 2 ? int{PJL_NO_VALUE}
                                          : set_job_option(channel, parameters[0], parameters[1]);
        if (error)
            PJLerrorMsg(node, error);
        if (error == PJL_NO_VALUE || error == PJL_UNKNOWN_OPTION)
            break;
    }
    PJLReset();
    PJLjobStatus(true);
    return 0;
}

int PJLeojCMD(STnode *node, int, std::span<PJLtoken> parameters)
{
    IOchannel &channel = *PJLinputChannel(node);
    if (parameters.size() == 2 && parameters[0].is("NAME"))
        if (int error = set_job_name(channel, parameters[1]))
            PJLerrorMsg(node, error);
    PJLjobStatus(false);
    close_job(node);
    return 0;
}

// Settings.

int PJLresetCMD(STnode *, int, std::span<PJLtoken>)
{
    return PJLReset();
}

int PJLinitializeCMD(STnode *node, int, std::span<PJLtoken>)
{
    if (int error = PJLInitialize())
        PJLerrorMsg(node, error);
    return 0;
}

int set_variable(STnode *node, int personality, std::span<PJLtoken> parameters,
                 int (*set)(std::span<PJLtoken>, int), bool may_be_string)
{
    int error = PJL_TOO_MANY_OPTIONS;
    if (parameters.size() == 2) {
        PJLtokenType type = parameters[1].type;
        if (type == PJLTKN_NUMBER || type == PJLTKN_WORD ||
            (may_be_string && type == PJLTKN_STRING)) {
            error = set(parameters, personality);
        } else {
            // Hosts are told both: the value doesn't fit, and so there is none.
            PJLerrorMsg(node, PJL_WRONG_TYPE);
            error = PJL_OPTION_MISSING;
        }
    }
    if (error)
        PJLerrorMsg(node, error);
    return error;
}

int PJLsetCMD(STnode *node, int personality, std::span<PJLtoken> parameters)
{
    return set_variable(node, personality, parameters, PJLSetCurrent, true);
}

int PJLdefaultCMD(STnode *node, int personality, std::span<PJLtoken> parameters)
{
    return set_variable(node, personality, parameters, PJLSetDefault, false);
}

void PJLinquireReply(STnode *node, const char *command, const PJLvariable &variable,
                     const PJLvalue &value)
{
    PJLreply reply;
    reply.add("@PJL %s %s%s\r\n", command, PJLpersonalityPrefix(variable.personality),
              variable.name.data());
    PJLaddValue(reply, variable, value);
    reply.add("\r\n\f");
    PJLoutMsg(node, reply);
}

int answer(STnode *node, const char *command, int code, const PJLvariable *variable,
           const PJLvalue &value)
{
    if (code == PJL_UNKNOWN_OPTION)
        PJLunknownReply(node);
    else if (code)
        PJLerrorMsg(node, code);
    else
        PJLinquireReply(node, command, *variable, value);
    return code;
}

int PJLinquireCMD(STnode *node, int personality, std::span<PJLtoken> parameters)
{
    const PJLvariable *variable;
    PJLvalue value;
    int code = PJLGetCurrent(parameters, personality, variable, value);
    return answer(node, "INQUIRE", code, variable, value);
}

int PJLdinquireCMD(STnode *node, int personality, std::span<PJLtoken> parameters)
{
    const PJLvariable *variable;
    PJLvalue value;
    int code = PJLGetDefault(parameters, personality, variable, value);
    return answer(node, "DINQUIRE", code, variable, value);
}

// Messages on the printer's display: the text with all that follows it on the line.

bool post_message(STnode *node, int event, std::span<PJLtoken> parameters)
{
    if (!parameters[0].is("DISPLAY")) {
        // Hosts are told both: the option is unknown, and so the needed one is missing.
        PJLerrorMsg(node, PJL_UNKNOWN_OPTION);
        PJLerrorMsg(node, PJL_OPTION_MISSING);
        return false;
    }
    eventPost(event, parameters[1].text, __FILE__, __LINE__);
    return true;
}

// An operator should answer before the job goes on. This printer has nobody to ask, so the node may
// go on at once.
void post_question(STnode *node, int event, std::span<PJLtoken> parameters)
{
    if (!post_message(node, event, parameters))
        return;
    stPushResponse(node, NODE_RESUME, nodeGetJob(node));
    PJLcurrentLine(node).messagePending = true;
}

int PJLrdymsgCMD(STnode *node, int, std::span<PJLtoken> parameters)
{
    post_message(node, RDYMSG, parameters);
    return 0;
}

int PJLopmsgCMD(STnode *node, int, std::span<PJLtoken> parameters)
{
    post_question(node, OPMSG, parameters);
    return 0;
}

int PJLstmsgCMD(STnode *node, int, std::span<PJLtoken> parameters)
{
    post_question(node, STMSG, parameters);
    return 0;
}

constexpr int modifier = PJL_MAY_HAVE_MODIFIER, one = PJL_ONE_PARAMETER, option = PJL_NEEDS_OPTION;

// Each with the fewest and the most tokens of its lines, which include the command itself.
constexpr PJLcommand PJLcmdTbl[] = {
    {"FSDOWNLOAD", 1, 7, modifier | option, PJLfsdownloadCMD},
    {"FSMKDIR", 3, 3, option, PJLfsmkdirCMD},
    {"FSDELETE", 3, 3, option, PJLfsdeleteCMD},
    {"FSINIT", 3, 3, option, PJLfsinitCMD},
    {"COMMENT", 2, 2, 0, PJLcommentCMD},
    {"DINQUIRE", 2, 4, modifier | one, PJLdinquireCMD},
    {"DEFAULT", 3, 5, modifier | option, PJLdefaultCMD},
    {"ECHO", 1, 2, 0, PJLechoCMD},
    {"ENTER", 3, 3, option, PJLenterCMD},
    {"INITIALIZE", 1, 1, 0, PJLinitializeCMD},
    {"INFO", 2, 2, one, PJLinfoCMD},
    {"INQUIRE", 2, 4, modifier | one, PJLinquireCMD},
    {"RESET", 1, 1, 0, PJLresetCMD},
    {"SET", 3, 5, modifier | option, PJLsetCMD},
    {"USTATUS", 3, 3, option, PJLustatusCMD},
    {"USTATUSOFF", 1, 1, 0, PJLustatusoffCMD},
    {"JOB", 1, 9, 0, PJLjobCMD},
    {"EOJ", 1, 3, 0, PJLeojCMD},
    {"OPMSG", 3, 3, option, PJLopmsgCMD},
    {"RDYMSG", 3, 3, option, PJLrdymsgCMD},
    {"STMSG", 3, 3, option, PJLstmsgCMD},
};
// One more token has room, by which lines with too many are known.
static_assert(std::ranges::all_of(PJLcmdTbl, [](const PJLcommand &command) {
    return command.maxtkn <= MAXPJLTOKENS - 1;
}));

}  // namespace

void PJLendAbandonedJob(STnode *node)
{
    IOchannel &channel = *PJLinputChannel(node);
    std::optional<std::uint32_t> since = std::exchange(channel.silentSince, std::nullopt);
    if (channel.inJob && since &&
        std::cmp_greater_equal(timerElapsed(timerNow(), *since), PJLjobInputTimeout()))
        close_job(node);
}

PJLnextAction PJLinterpretLine(STnode *node, char *line, int length)
{
    if (!PJLisPJLLine({line, static_cast<std::size_t>(length)}))
        return PJL_Continue;
    // The jobs that begin from now on have the usual time-out, unless this command sets another.
    PJLinputChannel(node)->inputTimeout = 0;
    PJLline parsed;
    if (int error = PJLparseLine(line, length, PJLcmdTbl, parsed)) {
        PJLerrorMsg(node, error);
        return PJL_Continue;
    }
    if (!parsed.command)
        return PJL_Continue;
    int result = parsed.command->handler(node, parsed.personality, parsed.parameters);
    if (parsed.command->handler == PJLenterCMD)
        return PJL_Exit;
    if (parsed.command->handler == PJLfsdownloadCMD)
        return result ? PJL_DownloadDiscard : PJL_DownloadStore;
    return PJL_Continue;
}
