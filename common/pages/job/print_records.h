// print_records.h: the records that a print job's messages carry from its source (a parser, the
// copier) through the generators to the job manager.
//
//     MSG_JOBSTART             param3: JOB_DATA
//       MSG_JOBSHEETSTART      param3: SHEET_DATA                  } for each page
//       MSG_JOBPAGESTART       param3: PAGE_DATA                   }
//         MSG_JOBPLANESTART    param1: colour
//         MSG_JOBPLANEDATA     param1: colour, param3: plane_node  } for each band, from the top
//         MSG_JOBPLANEEND      param1: colour
//       MSG_JOBPAGEEND
//       MSG_CONTPRINT          the pages that follow are the backs of manual duplex
//     MSG_JOBEND, or MSG_JOBABORT: the whole pages before it still print, an open one doesn't
//
// A record belongs to whoever received its message last. A generator may go on reading and writing
// the PAGE_DATA that it passed on until it passes on the page's end or gives up its grant.
#pragma once

#include <cstdint>
#include <memory>

#include "common/base/big_buffer/big_buffer.h"
#include "common/base/lists/list.h"
#include "common/pages/job/copied_page.h"
#include "common/pages/media/media.h"

struct MESSAGE;
struct PrintJobInfo_t;
struct print_mode_t;

enum DOCTYPE : std::uint8_t {
    e_NO_DOCUMENT = 0,
    e_DOCUMENT = 1,  // a host's raster, which the image generator halftones
    e_ZJS_DOCUMENT = 3,
    e_REPORTPAGE = 4,  // from the interpreter; prints at the cartridge's life end too
    e_CALPAGE = 8,
    e_CLEANINGPAGE = 10,
    e_COPYPAGE = 11,
    e_FAX = 14,
    e_PHOTO_DOCUMENT = 21,  // has no name in the logs
};
// For the logs, such as "e_DOCUMENT".
const char *doc_type_name(DOCTYPE type);

enum color_mode_t : std::uint8_t { e_Mono = 0, e_Color = 1 };
enum plane_color_t : std::uint8_t { COLOR_BLACK, COLOR_CYAN, COLOR_YELLOW, COLOR_MAGENTA };
constexpr int plane_colors = 4;

constexpr std::uint32_t print_max_copies = 999;
constexpr std::uint8_t print_density_min = 1;
constexpr std::uint8_t print_density_normal = 3;
constexpr std::uint8_t print_density_max = 5;

// --- bands

enum PLANE_TYPE : std::uint8_t {
    PACKED_RGB = 0,  // 0 to 2: 24 bits a pixel
    PACKED_BGR = 1,
    PACKED_YCC = 2,
    GREY_TONER = 3,      // 8 bits a pixel, 0 is white
    GREY_LUMINANCE = 4,  // 8 bits a pixel, 0 is black
    PLANAR_C = 5,        // 5 to 8: halftoned, 0 is white, the first dot in the highest bits
    PLANAR_M = 6,
    PLANAR_Y = 7,
    PLANAR_K = 8,
};

enum comp_type_t : std::uint8_t { COMPTYPE_JBIG = 0, COMPTYPE_NONE = 5 };

struct compression_info_t {
    comp_type_t comp_type = COMPTYPE_NONE;
    struct {
        // A JBIG band is one whole coded image without its 20-byte header, whose fields these are,
        // with the names of ITU-T T.82. Zeros may follow the last stripe.
        struct {
            std::uint32_t XD = 0;       // bits a row
            std::uint32_t Yd = 0;       // rows
            std::uint32_t L0 = 0;       // rows a stripe
            std::uint32_t options = 0;  // such as JBIG_OPTION_TPBON
            std::uint32_t MX = 0;       // how far to the left the adaptive pixel may move
        } jbig;
    } comp_details;
};

// How a band's rows lie in its buffer. Each begins on a whole byte.
struct band_geometry {
    std::uint32_t bits_per_row = 0;
    std::uint32_t rows = 0;
    std::uint32_t bits_per_pixel = 0;

    std::uint32_t width() const { return bits_per_row / bits_per_pixel; }  // in pixels
    std::uint32_t bytes_per_row() const { return (bits_per_row + 7) / 8; }
};

constexpr std::uint32_t PLANED_TAG = 0x504C4144;  // "PLAD"

// Some rows of one colour of a page.
struct PLANED {
    std::uint32_t tag = PLANED_TAG;
    band_geometry geometry;
    plane_color_t sysPlaneColor = COLOR_BLACK;
    std::uint32_t DataLength = 0;  // bytes
    std::uint8_t LastData = 0;     // 1 on the plane's last band
    PLANE_TYPE BlockDataType = PLANAR_K;
    BigBuffer *big_buffer = nullptr;
    compression_info_t compression_info;
    std::uint32_t RESOLUTION_X = 0;
    std::uint32_t RESOLUTION_Y = 0;
};

inline bool IS_PLANED(const PLANED *plane)
{
    return plane && plane->tag == PLANED_TAG;
}

struct plane_node {
    plane_node *next = nullptr;  // the band below, once the job manager has attached it to its page
    PLANED *Data = &plane;       // always the node's own
    PLANED plane;
};

// Null when memory is short.
plane_node *plane_node_create(mlimiter_t *limiter);
// Frees the band's buffer too, if it has one. mem_free() frees the node alone.
void plane_node_free(plane_node *node);

struct band_deleter {
    void operator()(BigBuffer *buffer) const { big_buffer_free(buffer); }
    void operator()(plane_node *node) const { plane_node_free(node); }
};
using buffer_owner = std::unique_ptr<BigBuffer, band_deleter>;
using band_owner = std::unique_ptr<plane_node, band_deleter>;

// --- pages

constexpr std::uint32_t PAGE_DATA_TAG = 0x50414745;  // "PAGE"

struct PAGE_DATA;

// Whether a page is a side of an ID card, which shares its sheet with the other side.
enum id_card_layout_t : std::uint8_t {
    id_card_none = 0,
    id_card_side = 1,
    id_card_last_side = 2,  // completes its sheet
};

// A whole page that waits to be printed: see common/print/manager/page_queue.h.
struct page_queue_entry {
    PAGE_DATA *next = nullptr;
    std::uint32_t sheets_left = 0;  // to be delivered
    bool ends_run = false;
    bool prompt_before = false;  // the first back of manual duplex
};

struct PAGE_DATA {
    std::uint32_t tag = PAGE_DATA_TAG;
    std::uint16_t page_number = 0;  // in its job, from 1; set by the job manager
    DOCTYPE DocType = e_DOCUMENT;

    // The image. Of its raster, VIDEO_X by VIDEO_Y dots are printed, with the first at (left, top)
    // on the paper. What then lies outside the paper's printable area is cut off.
    std::uint16_t VIDEO_BPP = 0;
    std::uint16_t RESOLUTION_X = 0;
    std::uint16_t RESOLUTION_Y = 0;
    std::uint32_t RASTER_X = 0;  // bits a row
    std::uint32_t RASTER_Y = 0;
    std::uint32_t VIDEO_X = 0;
    std::uint32_t VIDEO_Y = 0;
    std::uint32_t left = print_margin_dots;
    std::uint32_t top = print_margin_dots;
    std::uint32_t image_width = 0;        // visible pixels of a row
    std::uint32_t output_resolution = 0;  // nothing uses it
    color_mode_t page_output_color_mode = e_Mono;

    // The paper and how it is printed. Before the page goes to the engine, the job manager puts the
    // print settings in the place of what is 0, and fills in `paper`.
    media_size_t media_size = media_size_default;
    media_dims paper;  // the source gives it for media_custom only
    media_type_t media_type = media_type_default;
    std::uint8_t tray = 0;
    std::uint8_t density = 0;        // print_density_min to print_density_max
    std::uint8_t print_quality = 0;  // as its source numbers it; nothing reads it
    bool toner_save = false;
    bool smoothing = false;
    bool duplex = false;
    bool collate = false;
    std::uint32_t copies = 1;

    // Only in the copier's request to warm up for a page (MSG_PREPRINT).
    media_type_t preprint_media_type = media_type_default;
    std::uint8_t preprint_tray = 0;

    copied_page copied;

    // Several images on one sheet. `copied` says how they lie.
    struct {
        bool down_first = false;  // else the images lie across first
        std::uint16_t images = 0;
        bool upside_down = false;  // each image; nothing sets it
        id_card_layout_t id_card_layout = id_card_none;
        std::uint32_t sheet_width = 0;  // in dots, as is the height: the part that is printed
        std::uint32_t sheet_height = 0;
    } nup;

    // Each colour's dots, as the last stage of the raster pipeline (the MIP) has counted them; or
    // the pipeline's accumulator, where the MIP is bypassed.
    std::uint32_t mip_pixel_count[plane_colors] = {};
    std::uint32_t accumulator_pixel_count[plane_colors] = {};

    print_mode_t *print_mode = nullptr;  // the page's own
    plane_node *planes = nullptr;  // the black bands from the top, attached by the job manager

    page_queue_entry queued;  // the job manager's
};

inline bool IS_PAGE_DATA(const PAGE_DATA *page)
{
    return page && page->tag == PAGE_DATA_TAG;
}

// With an empty print mode. Null when memory is short.
PAGE_DATA *page_data_create(mlimiter_t *limiter);
// The same page with a print mode of its own, and without bands.
PAGE_DATA *page_data_duplicate(mlimiter_t *limiter, const PAGE_DATA &page);
void page_data_free_planes(PAGE_DATA &page);
// Frees the page's print mode and its bands, too.
void page_data_free(PAGE_DATA *page);

// Announces a sheet. Nothing uses the pointers: pages come in messages of their own. Receivers free
// the record with mem_free().
struct SHEET_DATA {
    PAGE_DATA *FrontPage = nullptr;
    PAGE_DATA *BackPage = nullptr;
};

// --- jobs

constexpr std::uint32_t JOB_DATA_TAG = 0x4A4F4244;  // "JOBD"

struct JOB_DATA {
    std::uint32_t tag = JOB_DATA_TAG;
    DOCTYPE DocType = e_DOCUMENT;
    // Collated, the whole job is printed `copies` times. Otherwise each page's own number counts.
    std::uint32_t copies = 1;
    bool collate = false;
    bool duplex = false;
    std::uint8_t tray = 0;
    PrintJobInfo_t *info = nullptr;   // a reference of its own, or null
    const PAGE_DATA *page = nullptr;  // the one that just ended, for observers of page ends
};

inline bool IS_JOB_DATA(const JOB_DATA *job)
{
    return job && job->tag == JOB_DATA_TAG;
}

void job_data_free(JOB_DATA *job);

// Frees what a job message carries, for a receiver that drops it.
void job_message_discard(const MESSAGE &message);
