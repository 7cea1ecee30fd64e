#include "interpreter/runtime/nodes/page_request.h"

#include "interpreter/runtime/debug/dbg.h"
#include "interpreter/runtime/memory/block_allocator.h"

PAGEREQUEST *pageRequestCreate()
{
    constexpr int unset_page_count = 9999;
    auto *pageRequest = bitfieldNew<PAGEREQUEST>();
    if (pageRequest)
        pageRequest->pageCount = unset_page_count;
    return pageRequest;
}

int pageRequestDelete(PAGEREQUEST *pageRequest)
{
    if (pageRequestValidate(pageRequest))
        return 1;
    bitfieldFree(pageRequest);
    return 0;
}

// 0 means success here too, so `!pageRequestValidate(request)` says that the request is valid.
int pageRequestValidate(const PAGEREQUEST *pageRequest)
{
    return pageRequest == nullptr;
}

int pageRequestSet(PAGEREQUEST *pageRequest, STjob *job, PDIpageInfo *paperDesc)
{
    DBGassert(!pageRequestValidate(pageRequest));
    if (job)
        pageRequest->job = job;
    pageRequest->paperDesc = paperDesc;
    return 0;
}

int pageRequestSetCount(PAGEREQUEST *pageRequest, int pageCount)
{
    DBGassert(pageCount > 0);
    if (pageRequestValidate(pageRequest))
        return 1;
    pageRequest->pageCount = pageCount;
    return 0;
}

int pageRequestGet(const PAGEREQUEST *pageRequest, STjob **job, PDIpageInfo **paperDesc)
{
    DBGassert(!pageRequestValidate(pageRequest));
    DBGassert(job || paperDesc);
    if (job)
        *job = pageRequest->job;
    if (paperDesc)
        *paperDesc = pageRequest->paperDesc;
    return 0;
}
