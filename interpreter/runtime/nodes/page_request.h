// page_request.h: what the page queue asks before a page may print: for which job, on which paper.
//
// Whoever grants the page may change the tray and the size in the description.
#pragma once

struct PDIpageInfo;
struct STjob;

struct PAGEREQUEST {
    STjob *job;
    PDIpageInfo *paperDesc;
    int pageCount;
};

PAGEREQUEST *pageRequestCreate();  // null when memory is lacking
int pageRequestDelete(PAGEREQUEST *pageRequest);
int pageRequestValidate(const PAGEREQUEST *pageRequest);  // 0 unless null

int pageRequestSet(PAGEREQUEST *pageRequest, STjob *job, PDIpageInfo *paperDesc);
int pageRequestSetCount(PAGEREQUEST *pageRequest, int pageCount);

// Either result may be left out, by null.
int pageRequestGet(const PAGEREQUEST *pageRequest, STjob **job, PDIpageInfo **paperDesc);

// Finds the tray for the page's paper among those that are in. Returns 0.
int pageReconciliation(PAGEREQUEST *pageRequest);
