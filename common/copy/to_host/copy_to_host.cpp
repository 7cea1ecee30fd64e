#include "common/copy/to_host/copy_to_host.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <utility>

#include "common/base/bytes/byte_writer.h"
#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/base/startup/stages.h"
#include "common/base/threads/threads.h"
#include "common/copy/application/copy_log.h"
#include "common/copy/application/copyapp.h"
#include "common/copy/settings/copy_conf.h"
#include "common/copy/to_host/cth_commands.h"
#include "common/copy/to_host/status_packet.h"
#include "common/pages/job/print_records.h"
#include "common/system/jobs/sys_job_mgr.h"
#include "common/system/pipes/acl.h"
#include "common/system/pipes/connect_mgr.h"
#include "common/system/router/message_queue.h"
#include "kits/kernel/kernel.h"

namespace {

constexpr std::uint32_t queue_depth = 10;

struct {
    tx_thread thread;
    message_queue<queue_depth> mailbox;

    // The connection that asked for the job. The handler of its command keeps it open until the
    // thread sets this back to null: when the job has ended.
    std::atomic<IOReg *> pipe = nullptr;

    // --- the current job. The thread alone changes it, except for `is_cancelled`.
    job_resources *grant = nullptr;
    std::atomic<std::uint32_t> job_id = 0;
    std::atomic<bool> is_cancelled = false;  // the thread may still wait for the host
    bool host_is_gone = false;
    std::uint32_t width = 0;  // of the current page, in pixels
} cth;

// --- what the host gets

std::uint8_t *new_packet(std::uint32_t size)
{
    auto *packet = static_cast<std::uint8_t *>(mem_malloc_for_dma(mem_system, size));
    if (packet)
        std::memset(packet, 0, size);
    return packet;
}

// Waits until the host has taken all that was written. It has half a minute for that, or a second
// more when somebody cancels the job. False: the time is over.
bool wait_for_host(IOReg *pipe)
{
    constexpr std::uint32_t step_ms = 250;
    constexpr unsigned most_steps = 120, most_cancelled_steps = 4;
    unsigned cancelled_steps = 0;
    for (unsigned step = 0; step < most_steps && cancelled_steps < most_cancelled_steps; ++step) {
        if (pipe_wait_until_sent(pipe, step_ms))
            return true;
        if (cth.is_cancelled)
            ++cancelled_steps;
    }
    return false;
}

// A port that takes print jobs drops what it can't send soon, so nothing is written before the
// host is ready. A host that takes no more data ends the job. Takes `data` over, which may be null.
void write(std::uint8_t *data, std::uint32_t size)
{
    IOReg *pipe = cth.pipe;
    if (!data || cth.host_is_gone) {
        mem_free(data);
        return;
    }
    bool is_ready = wait_for_host(pipe);
    if (!is_ready)
        mem_free(data);
    if (!is_ready || pipe->write(pipe, data, size) < 0) {
        cth.host_is_gone = true;
        sjm_cancel_job(resource_copy_to_host, COPYTOHOSTID);
    }
}

std::uint8_t *new_status(cth_status status)
{
    std::uint8_t *packet = new_packet(cth_status_size);
    if (packet)
        std::ranges::copy(cth_make_status_packet(status), packet);
    return packet;
}

void cth_send_status(cth_status status)
{
    write(new_status(status), cth_status_size);
}

// Of a cancelled job, the host only hears the end.
void report_progress(cth_status status)
{
    if (!cth.is_cancelled)
        cth_send_status(status);
}

std::uint8_t *new_plane_header(const PLANED &plane)
{
    std::uint8_t *header = new_packet(cth_plane_header_size);
    if (!header)
        return nullptr;
    byte_writer fields{{header, cth_plane_header_size}};
    fields.be32(cth.width);
    fields.be32(plane.geometry.rows);
    fields.be16(static_cast<std::uint16_t>(plane.geometry.bits_per_pixel));
    fields.be16(plane.LastData);
    return header;
}

// Takes the padding off the rows, in their own buffer, which is the pipe's from then on.
void send_rows(const PLANED &plane, BigBuffer &buffer)
{
    const std::uint32_t from = plane.geometry.bytes_per_row();
    const std::uint32_t to = cth.width * plane.geometry.bits_per_pixel / 8;
    auto *rows = static_cast<std::uint8_t *>(std::exchange(buffer.data, nullptr));
    if (to < from) {
        for (std::uint32_t row = 1; row < plane.geometry.rows; ++row)
            std::memmove(rows + row * to, rows + row * from, to);
    }
    write(rows, to * plane.geometry.rows);
}

void send_plane(plane_node *node)
{
    band_owner band{node};
    DBG_ASSERT(band && IS_PLANED(band->Data));
    const PLANED &plane = *band->Data;
    if (cth.is_cancelled || !plane.big_buffer || !plane.big_buffer->data ||
        plane.geometry.bytes_per_row() == 0)
        return;
    mem_owner<std::uint8_t> header{new_plane_header(plane)};
    mem_owner<std::uint8_t> status{header ? new_status(cth_plane_data) : nullptr};
    if (!status) {
        // Without them the host can't tell the rows from what follows, so the copy ends. That takes
        // memory too, so the band is freed first.
        band.reset();
        cth.is_cancelled = true;
        sjm_cancel_job(resource_copy_to_host, COPYTOHOSTID);
        return;
    }
    write(status.release(), cth_status_size);
    write(header.release(), cth_plane_header_size);
    send_rows(plane, *plane.big_buffer);
}

// --- the job

void end_job()
{
    if (cth.grant)
        sjm_return_grant(std::exchange(cth.grant, nullptr));
    cth.job_id = 0;
    cth.host_is_gone = cth.is_cancelled = false;
    cth.pipe = nullptr;
}

// For a job that is refused or cancelled: no other message tells the host that it is over.
void cut_job_short()
{
    cth.is_cancelled = true;
    cth_send_status(cth_job_end);
    end_job();
}

// Called in the job manager's thread.
void follow_job(Observer_t *, Subject_t *subject)
{
    if (sjm_get_job_status_state(subject) == sjm_job_cancelling &&
        sjm_get_job_status_job_id(subject) == cth.job_id)
        cth.is_cancelled = true;
}

void take_page(const PAGE_DATA *page)
{
    DBG_ASSERT(IS_PAGE_DATA(page));
    cth.width = page->VIDEO_X;
    report_progress(cth_page_start);
}

void serve(const MESSAGE &message)
{
    switch (message.msgType) {
    case MSG_RESOURCES:
        cth.grant = static_cast<job_resources *>(message.param3);
        cth.job_id = cth.grant->JobResources->job_id;
        COPY_LOG(2, "Srce ModID:%d, Dest ModID:%d\n", cth.grant->source, cth.grant->destination);
        return;
    case MSG_ACKRECIPE:
        return;
    case MSG_NAKRECIPE:
        cut_job_short();
        return;
    case MSG_CANCELJOB:
        sjm_answer_cancel(COPYTOHOSTID, message);
        if (cth.grant && cth.grant->JobResources == message.param3)
            cut_job_short();
        return;
    case MSG_JOBPLANEDATA:
        send_plane(static_cast<plane_node *>(message.param3));
        return;
    case MSG_JOBSTART:
        report_progress(cth_job_start);
        break;
    case MSG_JOBSHEETSTART:
        report_progress(cth_sheet_start);
        break;
    case MSG_JOBPAGESTART:
        take_page(static_cast<PAGE_DATA *>(message.param3));
        break;
    case MSG_JOBPAGEEND:
        report_progress(cth_page_end);
        break;
    case MSG_JOBPLANESTART:
    case MSG_JOBPLANEEND:
        break;
    case MSG_JOBEND:
    case MSG_JOBABORT:
        cth_send_status(cth_job_end);
        end_job();
        return;
    default:
        COPY_LOG(1, "%s unknown MSG: %d\n", "CTHParserEntry", message.msgType);
        return;
    }
    job_message_discard(message);
}

// --- commands, in the thread of the service commands

// One host at a time, and none before a copy that waits for the printer: the copier has room for
// one job. The response goes ahead of the job's packets.
void start_job(IOReg *pipe)
{
    IOReg *nobody = nullptr;
    bool is_free = !copyapp_is_waiting() && cth.pipe.compare_exchange_strong(nobody, pipe);
    acl_send_status(pipe, acl_copy, is_free);
    if (!is_free || sjm_request_job({.job_type = ejob_CopyToHost, .requester = COPYTOHOSTID}) == 0)
        return;
    MESSAGE refusal{.msgType = MSG_NAKRECIPE};  // the host has been told that the job begins
    router_send_msg(COPYTOHOSTID, &refusal);
}

void send_config(IOReg *pipe)
{
    CopyConf conf = copyapp_nvram_get_saved_copy_conf();
    std::uint8_t *record = new_packet(sizeof conf);
    acl_send_status(pipe, acl_copy, record != nullptr);
    if (record) {
        std::memcpy(record, &conf, sizeof conf);
        pipe->write(pipe, record, sizeof conf);
    }
}

void run_command(IOReg *pipe, const std::uint8_t *block)
{
    byte_reader parameters{{block + acl_parameters_offset, sizeof(std::uint32_t)}};
    switch (block[acl_parameters_offset]) {
    case cth_start_job:
        return start_job(pipe);
    case cth_get_config:
        return send_config(pipe);
    default:
        return acl_send_status(pipe, acl_copy, parse_cth_message(parameters));
    }
}

bool is_copy_command(const std::uint8_t *block)
{
    byte_reader fields{{block, acl_block_size}};
    return fields.be16() == acl_prefix && fields.be16() == acl_copy;
}

// While the job runs, its connection stays in this function, which goes on serving its commands.
// When anything else than a command to the copier has come, it is put back for the next parser, and
// no more is read.
int AclReadCopyJob(IOReg *pipe, const std::uint8_t *block, std::uintptr_t)
{
    run_command(pipe, block);
    constexpr std::uint32_t ticks_between_looks = 10;
    bool may_send_commands = true;
    while (cth.pipe == pipe) {
        std::uint8_t next[acl_block_size];
        int length = may_send_commands ? pipe->read(pipe, next, 1, pipe_read_briefly) : 0;
        if (length == 1 && next[0] == acl_prefix >> 8)
            length += std::max(0, pipe->read(pipe, next + 1, acl_block_size - 1, pipe_read_all));
        if (length == acl_block_size && is_copy_command(next)) {
            run_command(pipe, next);
            continue;
        }
        if (length > 0)
            agPipeRewind(pipe, next, static_cast<std::uint32_t>(length));
        may_send_commands = may_send_commands && length == 0;
        if (!may_send_commands)
            tx_thread_sleep(ticks_between_looks);
    }
    return 0;
}

void CTHParserEntry(std::uintptr_t)
{
    SysWaitForInit();
    acl_register_cmd(acl_copy, AclReadCopyJob, 0);
    COPY_LOG(2, "CTHParseEntry thread now running...\n");
    for (;;) {
        MESSAGE message = cth.mailbox.receive();
        serve(message);
    }
}

}  // namespace

void copy_to_host_init()
{
    static Observer_t observer{.update = follow_job, .subject_observer_oid_key = SJM_JobStatus_ID};
    sjm_attach_observer(&observer);
    rm_register_resource(resource_copy_to_host, COPYTOHOSTID);
    cth.mailbox.create("CTH");
    router_register_queue(COPYTOHOSTID, &cth.mailbox.queue);
    threads_start(cth.thread, "CTHPar", CTHParserEntry);
}
