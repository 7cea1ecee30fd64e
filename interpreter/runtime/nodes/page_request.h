// page_request.h: what the page queue asks before a page may print: for which job, on which paper.
//
// Whoever grants the page may change the tray and the size in the description.
#pragma once

struct PDIpageInfo;
struct STjob;

struct PAGEREQUEST {
    STjob *job;
    PDIpageInfo *paperDesc;
    int pageCount;  // copies of the page; only noted
};

PAGEREQUEST *pageRequestCreate();                         // null when memory is lacking
int pageRequestDelete(PAGEREQUEST *pageRequest);          // 0, or 1 for null
int pageRequestValidate(const PAGEREQUEST *pageRequest);  // 0: valid; 1: null

// A null job leaves the one that is set. Returns 0. A null request stops the interpreter.
int pageRequestSet(PAGEREQUEST *pageRequest, STjob *job, PDIpageInfo *paperDesc);
int pageRequestSetCount(PAGEREQUEST *pageRequest, int pageCount);  // 0, or 1 for a null request

// Either result may be left out, by null. Returns 0. A null request stops the interpreter.
int pageRequestGet(const PAGEREQUEST *pageRequest, STjob **job, PDIpageInfo **paperDesc);

// Puts the tray that suits the page into its description, from those that are inserted. When none
// holds the page's size, the tray's option is set to that size. Returns 0.
int pageReconciliation(PAGEREQUEST *pageRequest);
