#include "common/copy/application/copyapp.h"

#include <atomic>
#include <new>
#include <utility>

#include "common/base/startup/stages.h"
#include "common/base/threads/posix_ostools.h"
#include "common/copy/application/copy_cmd.h"
#include "common/copy/application/copy_continuous.h"
#include "common/copy/application/copy_job.h"
#include "common/copy/application/copy_log.h"
#include "common/scan/manager/scanman.h"
#include "common/scan/support/scan_hw_error.h"
#include "common/system/jobs/job_classes.h"
#include "common/system/platform/platform.h"
#include "common/system/router/message_queue.h"
#include "kits/kernel/guards.h"

namespace {

constexpr std::uint32_t queue_depth = 20;

struct {
    message_queue<queue_depth> mailbox;
    px_thread *thread;
    copy_job *job;  // null before copyapp_init()

    tx_mutex lock{};        // held while a copy is requested, begins or ends
    copy_choice chosen;     // for the next copy; current_choice() adds the settings
    copy_choice requested;  // of the copy that was requested and hasn't ended
    bool is_requested = false;

    std::atomic<bool> is_copying = false;
    copyapp_observer_data_t subject;
    std::int32_t debug_level = 1;
} app;

// --- what observers learn

copyapp_observer_data_t &subject()
{
    subject_init_once(&app.subject, COPYAPP_OBSERVER_ID);
    return app.subject;
}

// The lock keeps an event of another thread from replacing this one before all have seen it.
void notify(copyapp_event event, std::uint32_t value)
{
    copyapp_observer_data_t &data = subject();
    mutex_guard guard{data.observers.mutex};
    data.event = event;
    data.value = value;
    subject_notify(&data);
}

// --- choices and requests

copy_choice current_choice()
{
    copy_choice choice = app.chosen;
    choice.conf = copyapp_nvram_get_job_copy_conf();
    return choice;
}

bool is_scanner_online(const char *who)
{
    if (scan_is_online())
        return true;
    COPY_LOG(1, "%s scanner offline hwerr=%d\n", who, scan_get_hw_error());
    return false;
}

// A copy waits for the printer and for the end of other copies, but not for a program that may keep
// the scanner for long.
bool is_scanner_taken()
{
    const JOB_TYPES holder = sjm_get_holder(resource_scanner);
    return !scanman_ask_for_job() && holder != ejob_NULL && !sjm_is_copy(holder);
}

bool request(JOB_TYPES type, const copy_choice &choice)
{
    {
        mutex_guard guard{app.lock};
        if (!app.job || is_scanner_taken() || !app.job->request(type))
            return false;
        app.requested = choice;
        app.is_requested = true;
    }
    copyapp_nvram_get_copy_conf();  // the next copy begins with the saved settings again
    notify(copyapp_requested, 0);
    return true;
}

// --- called by the job, in the copier's thread: when a copy begins, and when it has ended

// Returns the copy's settings. A host may start a copy, too: see common/copy/to_host.
copy_choice copy_begins(bool to_host)
{
    mutex_guard guard{app.lock};
    copy_choice choice = app.is_requested && !to_host ? app.requested : current_choice();
    app.is_copying = true;
    return choice;
}

void copy_has_ended()
{
    mutex_guard guard{app.lock};
    app.chosen = {};
    app.is_requested = false;
    app.is_copying = false;
}

void *copytask(void *)
{
    SysWaitForInit();
    app.debug_level = 2;  // less is printed during the start-up
    notify(copyapp_idle, 0);
    for (;;) {
        constexpr std::uint32_t ticks_between_looks = 10;
        MESSAGE message;
        std::uint32_t wait = app.job->is_memory_low() ? ticks_between_looks : TX_WAIT_FOREVER;
        if (tx_queue_receive(app.mailbox.queue, &message, wait) != TX_SUCCESS)
            app.job->check_memory();
        else if (message.msgType == MSG_USER_INPUT)
            app.job->user_has_answered(static_cast<copy_answer>(message.param1));
        else if (!app.job->handle(message))
            COPY_LOG(1, "copyapp ignore unknown message type=%#x param1=%#x\n", message.msgType,
                     message.param1);
    }
}

}  // namespace

// --- starting

bool copyapp_start_job()
{
    copy_choice choice = current_choice();
    if (copy_poster_of(choice) != copy_poster_none)
        return copyapp_start_poster_job();
    return is_scanner_online(__func__) && request(ejob_Copy, choice);
}

bool copyapp_start_poster_job()
{
    return is_scanner_online(__func__) && request(ejob_Poster_Copy, current_choice());
}

bool copyapp_start_id_job()
{
    copy_choice choice = current_choice();
    choice.kind = copy_kind_id_card;
    choice.deskew = true;
    return is_scanner_online(__func__) && request(ejob_ID_Copy, choice);
}

bool copyapp_id_copy_start_job()
{
    // Cards are straightened in China's machines only.
    std::uint8_t country = 0;
    plat_get_country_code(&country);
    copy_choice choice = current_choice();
    choice.kind = copy_kind_id_card;
    COPY_LOG(2, "copyapp Starting an ID Copy...\n");
    if (choice.conf.auto_deskew && country == country_china)
        return copyapp_start_id_job();
    if (choice.conf.auto_deskew)
        copyapp_set_fp_auto_deskew(0);
    return is_scanner_online(__func__) && request(ejob_Copy, choice);
}

// --- choices

void copyapp_set_copy_kind(copy_kind_t kind)
{
    app.chosen.kind = kind;
}

void copyapp_set_layout_resize(std::uint8_t layout)
{
    app.chosen.layout = layout;
}

void copyapp_set_id_copy_mode(std::uint8_t mode)
{
    app.chosen.id_mode = copy_id_mode_t{mode};
}

copy_choice copyapp_get_choice()
{
    mutex_guard guard{app.lock};
    return app.is_requested ? app.requested : current_choice();
}

copy_kind_t copyapp_get_copy_kind()
{
    return app.is_requested ? app.requested.kind : app.chosen.kind;
}

std::uint8_t copyapp_get_layout_resize()
{
    return app.is_requested ? app.requested.layout : app.chosen.layout;
}

std::uint8_t copyapp_get_id_copy_mode()
{
    return app.is_requested ? app.requested.id_mode : app.chosen.id_mode;
}

// --- while a copy runs

void copyapp_copy_input(std::uint32_t answer)
{
    if (answer == copy_answer_next || answer == copy_answer_finish) {
        MESSAGE message{.msgType = MSG_USER_INPUT, .param1 = answer};
        // With a full mailbox, the copier is at work and hasn't asked.
        router_try_send_msg(COPYAPPID, &message);
    } else if (answer == copy_answer_cancel && (app.is_requested || copyapp_is_copy_job())) {
        notify(copyapp_canceling, 0);
        app.job->cancel();
    }
}

bool copyapp_is_copy_job()
{
    return app.is_copying;
}

void copyapp_notify_memory_low()
{
    notify(copyapp_memory_low, 0);
    app.job->fail(SCANERR_OUT_OF_MEMORY);
}

void copyapp_observer_attach(Observer_t *observer)
{
    subject_attach(&subject(), observer);
}

bool copyapp_scanner_online()
{
    return scan_is_online();
}

bool copyapp_is_waiting()
{
    return app.is_requested && !app.is_copying;
}

// --- the log

void copyapp_set_debug_level(std::int32_t level)
{
    app.debug_level = level;
}

std::int32_t copyapp_get_debug_level()
{
    return app.debug_level;
}

void copyapp_init()
{
    tx_mutex_create(app.lock, "copyapp", true);
    app.mailbox.create("/copyapp");
    router_register_queue(COPYAPPID, &app.mailbox.queue);
    rm_register_resource(resource_copy, COPYAPPID);
    alignas(copy_job) static std::byte storage[sizeof(copy_job)];
    app.job = new (storage) copy_job{notify, copy_begins, copy_has_ended};
    posix_create_thread(&app.thread, copytask, nullptr, "Copy App");
    copy_continuous_init();
    copyappcmd_init();
}
