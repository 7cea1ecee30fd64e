// pjl_status.h: what PJL tells the host: replies, errors, and the status that USTATUS asks for.
//
// Replies go to the output channel of the node's job. Status messages go to the channel of the job
// that asked for them, also when that job has long ended.
#pragma once

#include <span>

struct IOchannel;
struct PJLtoken;
struct STnode;

// A text under construction. There is one at a time, and it fits every reply.
constexpr int PJLbufSize = 6000;
class PJLreply {
public:
    PJLreply() { text[0] = '\0'; }
    void add(const char *format, ...) __attribute__((format(printf, 2, 3)));
    operator const char *() const { return text; }

private:
    static char text[PJLbufSize];
    int length = 0;
};

// Forgets who asked for status.
void PJLstatusPrologue();

// Send a copy of the text, to the host of the node's job or to that of a channel.
void PJLoutMsg(STnode *node, const char *text);
void PJLoutChannel(IOchannel *channel, const char *text);

// Reports a PJLcode, which the host sees only after USTATUS DEVICE=VERBOSE.
void PJLerrorMsg(STnode *node, int code);

// Answers that the line asks for something unknown.
void PJLunknownReply(STnode *node);

// Notes a PJLcode as the device status, and tells the host that asked for changes of it. Only with
// PJL_READY does the printer then count as online.
void PJLsetDeviceStatus(int code);

// Answers with the device status. `text` is the line that asked for it, without its "@PJL".
void PJLdeviceStatusToJob(STnode *node, const char *text);

// Tells the host that asked for it of a PJL JOB that starts or ends.
void PJLjobStatus(bool start);

// Makes status of the printer's events. For eventInstallHandler(): 1 when it knows the event.
int STPJLHandleEvent(STnode *node, int event, void *job);

// Commands, which return 0 after an error too. PJLhandler (pjl_parser.h) says what they are given.
int PJLustatusCMD(STnode *node, int personality, std::span<PJLtoken> parameters);
int PJLustatusoffCMD(STnode *node, int personality, std::span<PJLtoken> parameters);
int PJLinfoCMD(STnode *node, int personality, std::span<PJLtoken> parameters);

// The periods that USTATUS TIMED accepts, in seconds.
constexpr int PJLshortestPeriod = 5, PJLlongestPeriod = 300;

// What INFO USTATUS lists.
struct PJLustatusSettings {
    const char *device, *job, *page;
    int period;  // seconds; 0 off
};
PJLustatusSettings PJLcurrentUstatus();
