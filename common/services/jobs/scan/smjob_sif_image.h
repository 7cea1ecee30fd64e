// smjob_sif_image.h: puts the pages of a scan into a job's queue: each as a JPEG file, or all as
// one PDF document.
//
// One thread uses it, for one job at a time. After a function has returned false, the job has to
// end, and drop() is the only one that may follow.
#pragma once

#include "common/imaging/pdf/jpg2pdf.h"
#include "common/scan/manager/scan_messages.h"

class page_queue;
struct jpeg_session_t;

class smjob_sif_image {
public:
    struct format {
        bool is_pdf;
        bool is_color;
        std::uint32_t dpi;
        // The size of each page in pixels. The scanner's pages are cut, or filled up with white.
        std::uint32_t width, height;
    };

    void begin_job(page_queue &pages, const format &format);
    [[nodiscard]] bool begin_page(const scan_page_size &size);
    [[nodiscard]] bool add_rows(const scan_rows &rows);
    [[nodiscard]] bool end_page();
    // Ends the document, but not the queue.
    [[nodiscard]] bool end_job();
    // At the end of every job: frees compressor and document.
    void drop();

private:
    void take_data(const void *data, std::uint32_t length);
    void take_last_data(const void *data, std::uint32_t length);
    bool queue(const void *data, std::uint32_t length);
    bool open_compressor();

    page_queue *pages_ = nullptr;
    format format_{};
    scan_page_size size_{};
    jpeg_session_t *compressor_ = nullptr;
    mem_owner<pdf_buf_id_t> pdf_;
    bool has_failed_ = false;
};
