// jpeg_dumps.h: records, chains and registers of the JPEG codec, for the developer. Most lines
// appear only when the JPEG module logs notices.
#pragma once

#include "common/devices/jpeg/session/jpeg_session.h"

void show_jpeg_req(const jpeg_req_t *req);
void show_jpeg_strip_desc(const jpeg_strip_desc_t *strip);
void show_jpeg_io_stats(const jpeg_session_t *session);
void jpeg_show_info(const jpeg_info_t *info);

// These print the first two links of a DMA chain and the last: of one for coded data, and of one
// for pixels ("pogo"), with `label` in each line.
void jpeg_show_links(const jpeg_link_t *chain);
void jpeg_show_pogo_links(const jpeg_link_t *chain, const char *label = nullptr);

void show_jpeg_version();
void show_dec_regs(const jpeg_dev_desc_t *dev);
void show_jpeg_tables();
void show_jpeg_regs(bool with_tables);
// What has changed since the last call.
void show_jpeg_status_changes(const char *prefix);
