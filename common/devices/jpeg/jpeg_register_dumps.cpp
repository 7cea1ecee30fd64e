// jpeg_register_dumps.cpp: the dumps of the codec's registers.
#include <bit>
#include <span>

#include "common/devices/jpeg/jpeg_dev.h"
#include "common/devices/jpeg/jpeg_dumps.h"
#include "common/devices/jpeg/jpeg_regs.h"
#include "common/devices/jpeg/session/jpeg_log.h"

namespace {

// Tables of blocks that exist once hold addresses and are shown with a base of 0. Those of the
// engines and their DMA cores hold offsets and need the block's base.
struct named_register {
    const char *name;
    std::uint32_t address;  // or offset
};

constexpr named_register udma_registers[] = {
    {"UCR", UDMA_UCR},   {"USR", UDMA_USR},   {"UPR", UDMA_UPR},   {"UIER", UDMA_UIER},
    {"UIPR", UDMA_UIPR}, {"UICR", UDMA_UICR}, {"UIFR", UDMA_UIFR}, {"UDR", UDMA_UDR},
    {"UBAR", UDMA_UBAR}, {"UBLR", UDMA_UBLR}, {"UBRR", 0x28},      {"UTR0", 0x30},
    {"UTR1", 0x34},
};

constexpr named_register output_core_registers[] = {
    {"OIER", OCOR_OIER}, {"OIPR", OCOR_OIPR}, {"OICR", OCOR_OICR},
    {"OIFR", 0x10},      {"OLWR", OCOR_OLWR}, {"ODUMP", 0x18},
    {"OTR0", OCOR_OTR0}, {"OTR1", 0x20},      {"OTR2", 0x24},
};

constexpr named_register interrupt_registers[] = {{"IRQ_EN", JPEG_IRQ_EN},
                                                  {"IRQ_PEND", JPEG_IRQ_PEND}};

constexpr named_register image_registers[] = {
    {"CR", JPEG_CR},   {"IMAGE", JPEG_IMAGE},     {"DIM", JPEG_DIM},
    {"PAD", JPEG_PAD}, {"PAD_VAL", JPEG_PAD_VAL},
};

constexpr named_register table_registers[] = {
    {"SUB", JPEG_SUB},
    {"HUFF", JPEG_HUFF},
    {"HUFF_CODE_EN_DC", JPEG_HUFF_CODE_EN_DC},
    {"HUFF_CODE_EN_AC", JPEG_HUFF_CODE_EN_AC},
    {"ECS_OFFSET", JPEG_ECS_OFFSET},
    {"RESTART", JPEG_RESTART},
    {"QUANT", JPEG_QUANT},
};

constexpr named_register top_control[] = {{"CR", JPEG_TOP_CR}};

constexpr struct {
    unsigned word;
    std::uint32_t mask;
    const char *name;
} status_fields[] = {
    {2, 1u << 20, "decoder error"},
    {2, 7u << 21, "status code"},
    {7, 3u << 23, "plane"},
    {7, 1u << 10, "end of image"},
    {7, 1u << 11, "Huffman data valid"},
    {7, 1u << 12, "Huffman data ready"},
    {7, 1u << 25, "MCU output valid"},
    {8, 1u << 6, "header generator busy"},
    {8, 0x3F, "status code"},
};

// `names_a_chain` marks the UDR rows, whose value is taken as the address of a link. The address
// of such a row less UDMA_UDR must be the engine's base, which the busy test needs. Rows that
// leave the flag out get false.
constexpr struct {
    named_register place;
    bool names_a_chain;
} watched[] = {
    {{"top CR", JPEG_TOP_CR}},
    {{"core CR", JPEG_CR}},
    {{"pogo idma UDR", jpeg_pogo_idma_base + UDMA_UDR}, true},
    {{"pogo idma IIER", jpeg_pogo_idma_base + udma_core_offset + ICOR_IIER}},
    {{"pogo odma UDR", jpeg_pogo_odma_base + UDMA_UDR}, true},
    {{"pogo odma OIER", jpeg_pogo_odma_base + udma_core_offset + OCOR_OIER}},
    {{"jpeg idma IICR", jpeg_idma_base + udma_core_offset + ICOR_IICR}},
};

void show(const char *name, std::uint32_t address)
{
    JPEG_NOTE("jpeg.hw.dbg:  %-14s (%#x) = %#x\n", name, address, bus_read32(address));
}

// For example, UBRR has the offset 0x28, and with jpeg_idma_base it is read at 0xF9218028.
void show(std::span<const named_register> registers, std::uint32_t base = 0)
{
    for (const named_register &each : registers)
        show(each.name, base + each.address);
}

void show_block(const char *label, std::span<const named_register> registers,
                std::uint32_t base = 0)
{
    JPEG_NOTE("jpeg.hw.dbg: %s registers:\n", label);
    show(registers, base);
}

// `entries` counts words of 4 bytes, so entry 3 is read 12 bytes after `address`.
void show_window(const char *name, std::uint32_t address, int entries)
{
    for (int i = 0; i < entries; ++i, address += 4)
        JPEG_NOTE("jpeg.hw.dbg:  %-14s[%d] (%#x) = %#x\n", name, i, address, bus_read32(address));
}

void show_status(unsigned word)
{
    // There is room for one digit and the terminator. That is enough while jpeg_status_words is
    // 10, which makes 9 the highest word.
    char name[sizeof "STATUS0"];
    dbg_snprintf(name, sizeof name, "STATUS%d", word);
    show(name, jpeg_status(word));
    for (const auto &field : status_fields) {
        if (field.word != word)
            continue;
        // The mask also gives the shift: 0x00A00000 in word 2 under 7u << 21 shows status code 5.
        // A field that is 0 isn't printed. The register is read anew for each field, so on a
        // running codec the fields may differ from the whole word printed above them.
        if (std::uint32_t bits = bus_read32(jpeg_status(word)) & field.mask)
            JPEG_NOTE("jpeg.hw.dbg:    %s %d\n", field.name, bits >> std::countr_zero(field.mask));
    }
}

}  // namespace

void show_jpeg_version()
{
    // A version register has the major number in its upper half and the minor one in its lower
    // half: 0x00010002 shows as 1.2. The io block keeps its minor number in a register of its own.
    auto major = [](std::uint32_t address) { return bus_read32(address) >> 16; };
    auto minor = [](std::uint32_t address) { return bus_read32(address) & 0xFFFF; };
    constexpr std::uint32_t pogo = jpeg_pogo_base + POGO_VERSION;
    constexpr std::uint32_t depogo = jpeg_depogo_base + POGO_VERSION;
    JPEG_NOTE("jpeg.hw.dbg: %s() core %d.%d io %d.%d pogo %d.%d depogo %d.%d\n", __func__,
              major(JPEG_VERSION), minor(JPEG_VERSION), major(JPEG_TOP_VERSION),
              minor(JPEG_TOP_VERSION_MINOR), major(pogo), minor(pogo), major(depogo),
              minor(depogo));
}

void show_dec_regs(const jpeg_dev_desc_t *dev)
{
    if (!dev) {
        JPEG_ERROR("jpeg.hw.dbg: %s() NO dev\n", __func__);
        return;
    }
    show_jpeg_version();
    // The list is built at run time because the two USR addresses come from `dev`, which is why a
    // null device is turned away first. OIPR is read from the fixed pixel output engine instead.
    const named_register always_shown[] = {
        {"CR", JPEG_CR},
        {"DIM", JPEG_DIM},
        {"SUB", JPEG_SUB},
        {"ECS_OFFSET", JPEG_ECS_OFFSET},
        {"top CR", JPEG_TOP_CR},
        {"depogo Cfg", jpeg_depogo_base + POGO_CFG},
        {"idma USR", dev->reg._idma + UDMA_USR},
        {"odma USR", dev->reg._odma + UDMA_USR},
        {"IRQ_EN", JPEG_IRQ_EN},
        {"IRQ_PEND", JPEG_IRQ_PEND},
        {"top IRQ_PEND", JPEG_TOP_IRQ_PEND},
        {"OIPR", jpeg_pogo_odma_base + udma_core_offset + OCOR_OIPR},
    };
    for (auto [name, address] : always_shown)
        dbg_printf(" %-14s (%#x) = %#x\n", name, address, bus_read32(address));
    show(table_registers);
    show(image_registers);
}

void show_jpeg_tables()
{
    show_block("huff tables", table_registers);
    // The windows below can be read only while this bit is set. It must be cleared again on the
    // way out, so a return added in between would leave the tables open.
    jpeg_set_cr(jpeg_cr_tables, true);
    // There are four sets of lengths: DC and AC of table 0, then DC and AC of table 1, the layout
    // that jpeg_set_huffman_table() uses.
    show_window("HUFF_LCODE", JPEG_HUFF_LCODE, 4 * jpeg_code_lengths);
    show_window("HUFF_SYM", JPEG_HUFF_SYM, jpeg_symbol_count);
    show_window("LEN_CODE", JPEG_LEN_CODE, jpeg_symbol_count);
    jpeg_set_cr(jpeg_cr_tables, false);
}

// Without the tables this just reads registers. With them it also writes JPEG_CR, through
// show_jpeg_tables().
void show_jpeg_regs(bool with_tables)
{
    show_block("jpeg top", top_control);
    // The decoder's engines. The labels are fixed: "jpeg odma" is the pixel output here, which is
    // "pogo odma" elsewhere.
    show_block("jpeg idma", udma_registers, jpeg_idma_base);
    show_block("jpeg odma", udma_registers, jpeg_pogo_odma_base);
    show_block("odma core", output_core_registers, jpeg_pogo_odma_base + udma_core_offset);
    if (with_tables)
        show_jpeg_tables();
    show_block("jpeg core", interrupt_registers);
    show(image_registers);
    for (unsigned word = 0; word < jpeg_status_words; ++word)
        show_status(word);
}

// Suited to polling, as it prints what differs from the previous call. The remembered values are
// shared by all callers, whatever `prefix` they pass. They begin at 0, so the first call shows
// what isn't 0.
void show_jpeg_status_changes(const char *prefix)
{
    static std::array<std::uint32_t, jpeg_status_words> last_status;
    static std::array<std::uint32_t, std::size(watched)> last_values;

    std::array<std::uint32_t, jpeg_status_words> status;
    for (unsigned word = 0; word < status.size(); ++word)
        status[word] = bus_read32(jpeg_status(word));
    // All ten words are compared although the line prints three, so a change in word 5 alone
    // prints the same three values again. show_status() then reads words 8 and 9 afresh, not from
    // this copy.
    if (status != last_status) {
        last_status = status;
        JPEG_NOTE("jpeg.hw.dbg: %4s() %8s %#x %#x %#x\n", prefix, "STATUS[0:2]: ", status[0],
                  status[1], status[2]);
        // status_fields shows what word 8 tells. What word 9 tells isn't known.
        show_status(8);
        show_status(9);
    }
    for (std::size_t i = 0; i < last_values.size(); ++i) {
        const auto [name, address] = watched[i].place;
        const std::uint32_t value = bus_read32(address);
        if (value == last_values[i])
            continue;
        last_values[i] = value;
        show(name, address);
        // The chain of an idle engine has been freed.
        if (watched[i].names_a_chain && udma_is_busy(address - UDMA_UDR))
            jpeg_show_links(bus_pointer<jpeg_link_t>(value));
    }
}
