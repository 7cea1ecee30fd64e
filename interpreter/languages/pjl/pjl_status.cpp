#include "interpreter/languages/pjl/pjl_status.h"

#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "interpreter/languages/pjl/pjl_codes.h"
#include "interpreter/languages/pjl/pjl_node.h"
#include "interpreter/languages/pjl/pjl_parser.h"
#include "interpreter/languages/pjl/pjl_trace.h"
#include "interpreter/runtime/channels/channel.h"
#include "interpreter/runtime/memory/block_allocator.h"
#include "interpreter/runtime/nodes/job.h"
#include "interpreter/runtime/nodes/node.h"
#include "interpreter/runtime/time/timer.h"

char PJLreply::text[PJLbufSize];

namespace {

enum ustatus_mode { ustatus_off, ustatus_on, ustatus_verbose };

struct host_status {
    int device_status = PJL_STARTING;
    bool online = true;
    unsigned pending = 0;  // conditions that keep the printer from being ready

    // The channels that get each kind of status message, or null.
    ustatus_mode device_mode = ustatus_off;
    IOchannel *device = nullptr, *job = nullptr, *page = nullptr, *timed = nullptr;
    int period = 0;  // seconds
};
host_status status;

// Printer events that set or clear a condition. A tray that is out can't be taken out again.
struct condition {
    int set_event, clear_event;
    unsigned bit;
    int code;
    bool is_tray;
};
constexpr condition conditions[] = {
    {COVEROPEN, COVERCLOSED, 1u << 0, PJL_COVER_OPEN, false},
    {PAPERJAM, JAMCLEAR, 1u << 1, PJL_PAPER_JAM, false},
    {PAPEROUT, PAPERIN, 1u << 2, PJL_PAPER_OUT, false},
    {TRAY1REMOVE, TRAY1INSERT, 1u << 3, PJL_TRAY1_REMOVED, true},
    {TRAY2REMOVE, TRAY2INSERT, 1u << 4, PJL_TRAY2_REMOVED, true},
};

// `block` is the memory of the text, which is freed when the text has gone; null for a constant.
void submit(IOchannel *channel, char *block, const char *text)
{
    constexpr auto release = [](IOchannel *, const void *, std::int32_t, void *owned) {
        if (owned)
            bitfieldFree(owned);
    };
    // The host may not read its answers, or memory be short: neither may stop the interpreter.
    if (channelOutputSubmit(channel, text, static_cast<int>(std::strlen(text)), release, block))
        BIOSprintf("PJL: answer lost on %s\n", channel->name);
}

// Sends a copy of the text, or `no_memory` when there is no room for the copy.
void send(IOchannel *channel, const char *text, const char *no_memory)
{
    std::size_t size = std::strlen(text) + 1;
    char *block = static_cast<char *>(bitfieldMalloc(size));
    if (block)
        std::memcpy(block, text, size);
    submit(channel, block, block ? block : no_memory);
}

// `text` is the first line without its "@PJL". Of several blanks in a row, one is sent.
void add_device_status(PJLreply &reply, const char *text)
{
    constexpr int longest = 149;
    char title[longest + 1];
    int length = 0;
    for (; *text && length < longest; ++text)
        if (*text != ' ' || text[1] != ' ')
            title[length++] = *text;
    title[length] = '\0';
    reply.add("@PJL%s\r\nCODE=%5d\r\nDISPLAY=\"PROCESSING JOB\"\r\nONLINE=%s\r\n\f", title,
              status.device_status, status.online ? "TRUE" : "FALSE");
}

void PJLdeviceStatusToChannel(IOchannel *channel, const char *text)
{
    PJLreply reply;
    add_device_status(reply, text);
    PJLoutChannel(channel, reply);
}

void PJLpageStatus(int page)
{
    if (!status.page)
        return;
    PJLreply reply;
    reply.add("@PJL USTATUS PAGE\r\n%d\r\n\f", page);
    PJLoutChannel(status.page, reply);
}

void PJLtimedStatus(void *)
{
    if (status.timed)
        PJLdeviceStatusToChannel(status.timed, " USTATUS TIMED");
}

bool follow_condition(int event)
{
    for (const condition &change : conditions) {
        if (event == change.set_event) {
            if (!change.is_tray || !(status.pending & change.bit))
                PJLsetDeviceStatus(change.code);
            status.pending |= change.bit;
            return true;
        }
        if (event == change.clear_event) {
            status.pending &= ~change.bit;
            if (!status.pending)
                PJLsetDeviceStatus(PJL_READY);
            return true;
        }
    }
    return false;
}

IOchannel *channel_of_side(const char *event, void *detail)
{
    auto *job = static_cast<STjob *>(detail);
    IOchannel *channel = job ? jobGetInputChannel(job) : nullptr;
    if (!channel && DBGenabled(DBGPJL))
        BIOSprintf("%s ignored for job %p\n", event, detail);
    return channel;
}

void side_queued(void *job)
{
    if (IOchannel *channel = channel_of_side("SIDEQUEUED", job))
        ++channel->pagesQueued;
}

void side_complete(void *job)
{
    IOchannel *channel = channel_of_side("SIDECOMPLETE", job);
    if (!channel)
        return;
    ++channel->pagesCompleted;
    PJLtrace("STPJLHandleEvent: PJL Job \"%s\" page %d complete\n", channel->jobName,
             channel->pagesCompleted);
    PJLpageStatus(channel->pagesCompleted);
}

bool handle(int event, void *job)
{
    switch (event) {
    case ENGTONERLOW:
        PJLsetDeviceStatus(PJL_TONER_LOW);
        return true;
    case SIDEQUEUED:
        side_queued(job);
        return true;
    case SIDECOMPLETE:
        side_complete(job);
        return true;
    case PRINTOVERRUN:
        PJLsetDeviceStatus(PJL_PRINT_OVERRUN);
        return true;
    default:
        return follow_condition(event);
    }
}

// USTATUS categories. Each returns 0 or the code of what is wrong with the value.

int set_device(IOchannel *channel, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    if (value.is("ON"))
        status.device_mode = ustatus_on;
    else if (value.is("VERBOSE"))
        status.device_mode = ustatus_verbose;
    else if (value.is("OFF"))
        status.device_mode = ustatus_off;
    else
        return PJL_NOT_ALLOWED;
    status.device = status.device_mode == ustatus_off ? nullptr : channel;
    return PJL_OK;
}

int set_on_off(IOchannel *&told, IOchannel *channel, const PJLtoken &value)
{
    if (value.type != PJLTKN_WORD)
        return PJL_WRONG_TYPE;
    if (!value.is("ON") && !value.is("OFF"))
        return PJL_NOT_ALLOWED;
    told = value.is("ON") ? channel : nullptr;
    return PJL_OK;
}

int set_timed(IOchannel *channel, const PJLtoken &value)
{
    if (value.type != PJLTKN_NUMBER)
        return PJL_WRONG_TYPE;
    long period = std::strtol(value.text, nullptr, 10);
    if (period && (period < PJLshortestPeriod || period > PJLlongestPeriod))
        return PJL_BAD_PERIOD;
    status.period = static_cast<int>(period);
    status.timed = period ? channel : nullptr;
    // The interpreter has no timers (timer.h), so the period only shows in INFO USTATUS.
    if (period)
        setTimer(status.period * 1000, PJLtimedStatus, nullptr);
    return PJL_OK;
}

int set_ustatus(const PJLtoken &category, IOchannel *channel, const PJLtoken &value)
{
    if (category.is("DEVICE"))
        return set_device(channel, value);
    if (category.is("JOB"))
        return set_on_off(status.job, channel, value);
    if (category.is("PAGE"))
        return set_on_off(status.page, channel, value);
    return category.is("TIMED") ? set_timed(channel, value) : PJL_UNKNOWN_OPTION;
}

}  // namespace

// Texts.

void PJLreply::add(const char *format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    length += std::vsnprintf(text + length, PJLbufSize - length, format, arguments);
    va_end(arguments);
    DBGassert(length < PJLbufSize);
}

void PJLstatusPrologue()
{
    status = {};
}

void PJLoutMsg(STnode *node, const char *text)
{
    PJLtrace("PJLoutMsg: %s\n", text);
    send(jobGetOutputChannel(nodeGetJob(node)), text, "(PJLoutMsg ran out of memory!)\r\n");
}

void PJLoutChannel(IOchannel *channel, const char *text)
{
    PJLtrace("PJLoutChannel: %s\n", text);
    send(channel, text, "(PJLoutChannel ran out of memory!)\r\n");
}

void PJLerrorMsg(STnode *node, int code)
{
    PJLreply reply;
    reply.add("@PJL USTATUS DEVICE\r\nCODE=%u\r\n\f", static_cast<unsigned>(code));
    PJLtrace("PJLerrorMsg():%s", static_cast<const char *>(reply));
    if (status.device_mode == ustatus_verbose)
        PJLoutMsg(node, reply);
}

void PJLunknownReply(STnode *node)
{
    PJLreply reply;
    reply.add("@PJL%s\r\n\"?\"\r\n\f", PJLrestOfLine(node));
    PJLoutMsg(node, reply);
}

// Status.

void PJLsetDeviceStatus(int code)
{
    status.online = code == PJL_READY;
    if (code == status.device_status)
        return;
    status.device_status = code;
    if (status.device)
        PJLdeviceStatusToChannel(status.device, " USTATUS DEVICE");
}

void PJLdeviceStatusToJob(STnode *node, const char *text)
{
    PJLreply reply;
    add_device_status(reply, text);
    PJLoutMsg(node, reply);
}

void PJLjobStatus(bool start)
{
    if (!status.job)
        return;
    PJLreply reply;
    reply.add("@PJL USTATUS JOB\r\n%s\r\n", start ? "START" : "END");
    if (status.job->jobName[0])
        reply.add("NAME=\"%s\"\r\n", status.job->jobName);
    if (!start)
        reply.add("PAGES=%d\r\n", status.job->pagesCompleted);
    reply.add("\f");
    PJLoutChannel(status.job, reply);
}

int STPJLHandleEvent(STnode *, int event, void *job)
{
    DBGprint(DBGPJL, PJL_TRACE_EVENTS, "STPJLHandleEvent: received %s\n", STeventName(event));
    if (!handle(event, job))
        return 0;
    DBGprint(DBGPJL, PJL_TRACE_EVENTS, "STPJLHandleEvent: handled %s\n", STeventName(event));
    return 1;
}

// Commands.

int PJLustatusCMD(STnode *node, int, std::span<PJLtoken> parameters)
{
    if (int error = set_ustatus(parameters[0], PJLinputChannel(node), parameters[1])) {
        PJLerrorMsg(node, error);
        PJLerrorMsg(node, PJL_OPTION_MISSING);
    }
    return 0;
}

int PJLustatusoffCMD(STnode *, int, std::span<PJLtoken>)
{
    status.device_mode = ustatus_off;
    status.device = status.job = status.page = status.timed = nullptr;
    status.period = 0;
    return 0;
}

PJLustatusSettings PJLcurrentUstatus()
{
    static constexpr const char *modes[] = {"OFF", "ON", "VERBOSE"};
    return {modes[status.device_mode], status.job ? "ON" : "OFF", status.page ? "ON" : "OFF",
            status.period};
}
