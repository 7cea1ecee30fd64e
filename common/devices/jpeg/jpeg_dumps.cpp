// jpeg_dumps.cpp: the dumps of records and chains.
#include "common/devices/jpeg/jpeg_dumps.h"

#include <span>

#include "common/base/memory/heap.h"
#include "common/devices/jpeg/jpeg_dma.h"
#include "common/devices/jpeg/jpeg_io.h"
#include "common/devices/jpeg/session/jpeg_log.h"
#include "kits/board/bus.h"

namespace {

// A pointer in new memory that nobody has set yet.
constexpr std::uint32_t never_written = heap_never_used_fill * 0x01010101u;
constexpr int links_shown_first = 2;
constexpr int most_links = 0x10000;  // a damaged chain may be a loop

// Null at the end, and where the chain leaves the memory.
const jpeg_link_t *link_after(const jpeg_link_t *link)
{
    // `next` is checked before anyone follows it, so a damaged link ends the dump instead of
    // causing a wild read. The size is that of the larger kind of link, because this walk serves
    // both kinds.
    return board_is_memory(link->next, sizeof(jpeg_pogo_link_t)) &&
                   link->next % alignof(jpeg_link_t) == 0
               ? jpeg_next_link(link)
               : nullptr;
}

// Calls show(link, its number, the text for a last link).
template <typename Show>
void show_first_and_last(const jpeg_link_t *link, Show show)
{
    // A chain of 5 shows links 1 and 2, the dots, and link 5; a chain of 3 shows all its links and
    // no dots. Where a damaged chain breaks off, the link before the break counts as the last. In
    // a loop no link does, so after the dots the walk goes on silently until most_links.
    for (int number = 1; link && number <= most_links; link = link_after(link), ++number) {
        const bool is_last = !link_after(link);
        if (number <= links_shown_first || is_last)
            show(*link, number, is_last ? "(last/eoi)" : "");
        else if (number == links_shown_first + 1)
            JPEG_ERROR("jpeg.hw.dbg: ...\n");
    }
}

// Each word is printed by a call of its own, so the format must hold one conversion and its own
// separator.
void print_words(const char *format, std::span<const std::uint32_t> words)
{
    for (std::uint32_t word : words)
        dbg_printf(format, word);
}

// The tables are DC 0, AC 0, DC 1 and AC 1.
void show_huffman_table(const jpeg_huffman_t &huffman, int table)
{
    // Odd tables are AC, and half the index is the number: table 3 is AC 1.
    const bool is_ac = table % 2 != 0;
    const int number = table / 2;
    dbg_printf("*** %s Table %d ***\n", is_ac ? "AC" : "DC", number);
    // A bit mask: bit i is the first column of row i.
    const std::uint32_t lengths = (is_ac ? huffman.ac_code_en : huffman.dc_code_en)[number];
    for (int i = 0; i < jpeg_code_lengths; ++i) {
        // The four tables lie one after another in first_codes and last_codes, so row i of table 2
        // is entry 2 * jpeg_code_lengths + i.
        const int entry = table * jpeg_code_lengths + i;
        dbg_printf("%d, 0x%04x, 0x%04x\n", lengths >> i & 1, huffman.first_codes[entry],
                   huffman.last_codes[entry]);
    }
}

// Prints the raw arrays first, one value to a line, and then the same code and quantisation values
// again, arranged by table. The heading with "en" names the three columns that
// show_huffman_table() prints.
void show_tables(const jpeg_info_t &info)
{
    print_words("%04x\n", info.huffman.first_codes);
    print_words("%04x\n", info.huffman.last_codes);
    print_words("%03x\n", info.huffman.positions);
    print_words("%02x\n", info.huffman.symbols);
    print_words("%02x\n", info.quantisation);
    dbg_printf("en, fsymbol, lsymbol\n");
    for (int table = 0; table < 4; ++table)
        show_huffman_table(info.huffman, table);
    for (int i = 0; i < static_cast<int>(info.quantisation.size()); ++i) {
        // With JPEG's blocks of 8 x 8, entry 64 opens table 1, and entry 71 ends the first row of
        // that table.
        if (i % jpeg_block_size == 0)
            dbg_printf("*** Table %d ***\n", i / jpeg_block_size);
        dbg_printf("0x%02x(%d) ", info.quantisation[i], info.quantisation[i]);
        if (i % jpeg_block_side == jpeg_block_side - 1)
            dbg_printf("\n");
    }
}

}  // namespace

// A null request prints nothing, and one without a strip prints only its own line.
void show_jpeg_req(const jpeg_req_t *req)
{
    if (!req)
        return;
    JPEG_NOTE("jpeg.hw.dbg: %s() %s image mcu %d bytes %d x %d lines\n", __func__,
              req->is_encode ? "enc" : "dec", req->mcu_height, req->width, req->height);
    if (!req->strip)
        return;
    JPEG_NOTE("jpeg.hw.dbg: %s() strip %d lines\n", __func__, req->strip->lines);
    show_jpeg_strip_desc(req->strip);
}

// Prints only the addresses and lengths of the two buffers and never reads their data, so it can
// be called whatever state the buffers are in.
void show_jpeg_strip_desc(const jpeg_strip_desc_t *strip)
{
    if (!strip) {
        JPEG_NOTE("jpeg.hw.dbg: %s() NO strip(s)..\n", __func__);
        return;
    }
    const jpeg_strip_buf_t &src = strip->src, &dst = strip->dst;
    JPEG_NOTE("jpeg.hw.dbg: %s(%#x) lines %d links %d ", __func__, strip, strip->lines,
              strip->input_links);
    JPEG_NOTE("jpeg.hw.dbg: src %#x (%d (0x%8x) bytes @ %#x)) ", &src, src.length, src.length,
              src.buf);
    JPEG_NOTE("jpeg.hw.dbg: dst %#x (%d (0x%8x) bytes @ %#x)) ", &dst, dst.length, dst.length,
              dst.buf);
    // The pieces above carry no line break; this one ends the line.
    JPEG_NOTE("jpeg.hw.dbg: \n");
}

// Without a session this is silent, but a session without io is logged as an error, since there
// are no counts to show.
void show_jpeg_io_stats(const jpeg_session_t *session)
{
    if (!session)
        return;
    if (!session->io) {
        JPEG_ERROR("jpeg.hw.dbg: %s(%#x) session NO io\n", __func__, session);
        return;
    }
    const auto in = static_cast<int>(session->io->incoming.bytes);
    const auto out = static_cast<int>(session->io->outgoing.bytes);
    JPEG_NOTE("jpeg.hw.dbg: %s() ", __func__);
    JPEG_NOTE("jpeg.hw.dbg:  lines %d", session->lines_consumed);
    JPEG_NOTE("jpeg.hw.dbg:  bytes in %d (%#x)", in, in);
    JPEG_NOTE("jpeg.hw.dbg:  -> %d (%#x) bytes out", out, out);
    JPEG_NOTE("jpeg.hw.dbg: \n");
}

// `info` must not be null: unlike the other dumps here, this one doesn't check. Values ending in
// _m1 are printed as stored, with nothing added.
void jpeg_show_info(const jpeg_info_t *info)
{
    dbg_printf("image_height = %d\n", info->image_height);
    dbg_printf("image_width = %d\n", info->image_width);
    dbg_printf("mcu_aligned_image_height = %d\n", info->mcu_aligned_image_height);
    dbg_printf("mcu_aligned_image_width = %d\n", info->mcu_aligned_image_width);
    dbg_printf("ecs_offset = %d\n", info->ecs_offset);
    dbg_printf("num_planes_m1 = %d\n", info->num_planes_m1());
    dbg_printf("num_mcu_m1 = %d\n", info->num_mcu_m1);
    // Goes over all the planes that a record can hold, not just those of the image, so the values
    // of unused components appear too.
    for (int i = 0; i < jpeg_most_planes; ++i)
        dbg_printf("h%d_m1 = %d\nv%d_m1 = %d\n", i, info->components[i].h_m1, i,
                   info->components[i].v_m1);
    dbg_printf("huff_dc_table_sel = 0x%x\n", info->huff_dc_table_sel);
    dbg_printf("huff_ac_table_sel = 0x%x\n", info->huff_ac_table_sel);
    for (int i : {0, 1})
        dbg_printf("dc_code_en_%d = 0x%x\n", i, info->huffman.dc_code_en[i]);
    for (int i : {0, 1})
        dbg_printf("ac_code_en_%d = 0x%x\n", i, info->huffman.ac_code_en[i]);
    dbg_printf("restart_enable = %d\n", info->restart_enable);
    dbg_printf("restart_interval_m1 = %d\n", info->restart_interval_m1);
    for (int i = 0; i < jpeg_most_planes; ++i)
        dbg_printf("dequant_q_map_%d = 0x%x\n", i, info->components[i].dequant_q_map);
    show_tables(*info);
}

void jpeg_show_links(const jpeg_link_t *chain)
{
    // The tests go from null to the heap's fill pattern to addresses outside memory, and the chain
    // is read only when all have passed. The pattern needs its own test before the range check, or
    // an unset pointer would be reported as consumed.
    const std::uint32_t address = jpeg_printable(chain);
    if (!chain)
        JPEG_NOTE("  jpeg/dma link Empty\n");
    else if (address == never_written)
        JPEG_NOTE("  dma link %p Uninitialized\n", address);
    else if (!board_is_memory(address, sizeof *chain))
        JPEG_NOTE("  dma link %#x consumed ..\n", address);
    else
        show_first_and_last(chain, [](const jpeg_link_t &link, int, const char *last) {
            JPEG_NOTE("jpeg.hw.dbg:   dma link %#x cr:%#x %d (%#x) bytes @ %#x next %#x %s\n",
                      &link, link.control, link.length, link.length, link.address, link.next, last);
        });
}

void jpeg_show_pogo_links(const jpeg_link_t *chain, const char *label)
{
    label = label ? label : "<dir?>";
    auto show = [label](const jpeg_link_t &plain, int number, const char *last) {
        // Valid only for chains from jpeg_make_pogo_chain(). The links of a plain chain are
        // shorter, and the region fields would be read from beyond them.
        const auto &link = static_cast<const jpeg_pogo_link_t &>(plain);
        jpeg_print("  pogo/%s link %#x cr:%#x %d (%#x) bytes @ %#x next %#x %s\n", label, &link,
                   link.control, link.length, link.length, link.address, link.next, last);
        // The second line makes sense only for links as make_chain() fills them, with both regions
        // set and equal. Others get just the line above.
        if (link.r1_start == 0 || link.r1_start != link.r2_start || link.r1_end != link.r2_end)
            return;
        // The end address is inclusive, hence the 1: 0x11FF - 0x1000 + 1 is 0x200. The result
        // should equal the link's length, which the test below compares.
        const std::uint32_t size = link.r2_end - link.r2_start + 1;
        jpeg_print("  %3d  %s %#x r1:[%#x -> %#x] r2:[%#x -> %#x] %d (%#x) bytes\n", number, label,
                   &link, link.r1_start, link.r1_end, link.r2_start, link.r2_end, size, size);
        if (size != link.length)
            JPEG_ERROR("jpeg.hw.dbg: %s() mismatched dma length descriptors .. %d vs %d (d %d)\n",
                       label, size, link.length, size - link.length);
    };
    const std::uint32_t address = jpeg_printable(chain);
    if (!chain)
        dbg_printf("  pogo/%s dma link Empty\n", label);
    else if (address == never_written)
        dbg_printf("  pogo/%s dma link Uninitialized\n", label);
    else if (!board_is_memory(address, sizeof(jpeg_pogo_link_t)))
        dbg_printf("  pogo/%s dma link %#x consumed ..\n", label, address);
    else
        show_first_and_last(chain, show);
}
