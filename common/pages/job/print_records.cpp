#include "common/pages/job/print_records.h"

#include <utility>

#include "common/base/debug/assert.h"
#include "common/base/memory/memory.h"
#include "common/pages/job/print_job_info.h"
#include "common/pages/modes/print_mode.h"
#include "common/system/router/router.h"

const char *doc_type_name(DOCTYPE type)
{
    switch (type) {
    case e_DOCUMENT:
        return "e_DOCUMENT";
    case e_ZJS_DOCUMENT:
        return "e_ZJS_DOCUMENT";
    case e_REPORTPAGE:
        return "e_REPORTPAGE";
    case e_CALPAGE:
        return "e_CALPAGE";
    case e_CLEANINGPAGE:
        return "e_CLEANINGPAGE";
    case e_COPYPAGE:
        return "e_COPYPAGE";
    case e_FAX:
        return "e_FAX";
    default:
        return "other";
    }
}

plane_node *plane_node_create(mlimiter_t *limiter)
{
    return new (limiter) plane_node;
}

void plane_node_free(plane_node *node)
{
    DBG_ASSERT(IS_PLANED(node->Data));
    if (node->plane.big_buffer)
        big_buffer_free(node->plane.big_buffer);
    mem_delete(node);
}

PAGE_DATA *page_data_create(mlimiter_t *limiter)
{
    return page_data_duplicate(limiter, {});
}

PAGE_DATA *page_data_duplicate(mlimiter_t *limiter, const PAGE_DATA &page)
{
    mem_owner<PAGE_DATA> copy{new (limiter) PAGE_DATA{page}};
    if (!copy)
        return nullptr;
    copy->planes = nullptr;
    copy->queued = {};
    copy->print_mode =
        new (limiter) print_mode_t{page.print_mode ? *page.print_mode : print_mode_t{}};
    return copy->print_mode ? copy.release() : nullptr;
}

void page_data_free_planes(PAGE_DATA &page)
{
    while (page.planes)
        plane_node_free(std::exchange(page.planes, page.planes->next));
}

void page_data_free(PAGE_DATA *page)
{
    if (!page)
        return;
    DBG_ASSERT(IS_PAGE_DATA(page));
    page_data_free_planes(*page);
    mem_delete(page->print_mode);
    mem_delete(page);
}

void job_data_free(JOB_DATA *job)
{
    if (!job)
        return;
    DBG_ASSERT(IS_JOB_DATA(job));
    print_job_info_release(job->info);
    mem_delete(job);
}

void job_message_discard(const MESSAGE &message)
{
    switch (message.msgType) {
    case MSG_JOBSTART:
        job_data_free(static_cast<JOB_DATA *>(message.param3));
        break;
    case MSG_JOBSHEETSTART:
        mem_free(message.param3);
        break;
    case MSG_JOBPAGESTART:
        page_data_free(static_cast<PAGE_DATA *>(message.param3));
        break;
    case MSG_JOBPLANEDATA:
        plane_node_free(static_cast<plane_node *>(message.param3));
        break;
    }
}
