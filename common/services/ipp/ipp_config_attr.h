// ipp_config_attr.h: the attributes of a request that go into tickets.
//
// Of two attributes with one name the first is used. A value that is too short for a number, or too
// long for its field, leaves the ticket as it is; only the media's source and type are cut to fit.
#pragma once

#include "common/services/ipp/message/ipp_message.h"
#include "common/services/jobs/smjob_types.h"

// Takes the job attributes. Orientation and size are left to the document unless the request names
// them. Returns the attribute "copies" if the printer doesn't support its value, else null.
const ipp_attr *ipp_config_job_ticket(const ipp_attr_grps &reqattr, smjob_job_ticket *ticket);

// Takes the compression and the format, which are operation attributes.
void ipp_config_doc_ticket(const ipp_attr_grps &reqattr, smjob_doc_ticket *ticket);
