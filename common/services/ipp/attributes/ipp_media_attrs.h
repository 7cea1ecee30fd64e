// ipp_media_attrs.h: the printer attributes that describe paper and trays. Each is an
// ipp_collec_func.
#pragma once

#include "common/services/ipp/ipp_request.h"

void ipp_media_supported(const ipp_req_ctxt_t &req, ipp_attr_grps &out);
void ipp_media_size_supported(const ipp_req_ctxt_t &req, ipp_attr_grps &out);
void ipp_media_col_database(const ipp_req_ctxt_t &req, ipp_attr_grps &out);
void ipp_media_col_default(const ipp_req_ctxt_t &req, ipp_attr_grps &out);
void ipp_media_col_ready(const ipp_req_ctxt_t &req, ipp_attr_grps &out);
void ipp_printer_input_tray(const ipp_req_ctxt_t &req, ipp_attr_grps &out);
void ipp_printer_output_tray(const ipp_req_ctxt_t &req, ipp_attr_grps &out);
