/*
 * Turns register writes and DMA traffic into JPEG coding, one time slice after another. An
 * engine's callback runs schedule(), and the slice then runs work(), which carries phase_ from
 * idle over coding and draining to ended; a reset of the core leads back to idle. Output gathers
 * in produced_, and drain() has to empty it into the output channel before the coder runs again,
 * so a lack of output buffers holds the coder back. A coder takes its settings from the registers
 * when an image starts. Interrupts of the engines, the channels and the core meet in interrupts_.
 */
#include "machine/soc/image/jpeg_block.h"

#include <algorithm>

namespace machine {
namespace {

constexpr nanoseconds slice_time = 20us;
// Bounds what decode() copies into the decoder in one slice: a buffer of 150000 bytes goes in as
// 65536, 65536 and 18928.
constexpr std::size_t coded_bytes_per_slice = 64 * 1024;
constexpr std::uint32_t version = 1u << 16;

// Where the parts lie, from the core's base.
enum : std::uint32_t {
    top_base = 0x2000,
    converter_base = 0x3000,
    formatter_in_base = 0x4000,
    pixels_in_base = 0x5000,
    formatter_out_base = 0x6000,
    pixels_out_base = 0x7000,
    coded_in_base = 0x8000,
    coded_out_base = 0x9000,
};

constexpr std::uint32_t core_size = 0x2000;
enum : std::uint32_t {
    core_interrupt_enable = 0x00,
    core_control = 0x10,
    core_image = 0x14,
    core_dimensions = 0x18,
    core_pad_value = 0x20,
    core_sampling = 0x24,
    core_huffman_choice = 0x28,
    core_dc_lengths = 0x2C,
    core_ac_lengths = 0x30,
    core_restart = 0x34,
    core_quantisation_choice = 0x38,
    core_data_offset = 0x3C,
    core_version = 0x80,
    core_status1 = 0x8C,
    // For each length from 1 to 16, in the Huffman tables DC 0, AC 0, DC 1 and AC 1: the first
    // code, the last one, and where the first one's symbol is.
    window_first_codes = 0x100,
    window_last_codes = 0x200,
    window_symbol_places = 0x300,
    window_symbols = 0x800,
    window_quantisation = 0x1000,
};
// That makes 348, where the symbol places wrap round in huffman_table().
constexpr std::uint32_t window_symbol_count = 2 * (12 + 162);  // of DC and AC tables

constexpr std::uint32_t control_encode = 1u << 0;
constexpr std::uint32_t control_header = 1u << 12;
constexpr std::uint32_t control_windows = 1u << 30;
constexpr std::uint32_t control_reset = 1u << 31;  // of the top block too

constexpr std::uint32_t cause_encoded = 1u << 0;
constexpr std::uint32_t cause_decoded = 1u << 1;
constexpr std::uint32_t cause_end_of_image = 1u << 2;
constexpr std::uint32_t cause_bad_header = 1u << 28;
constexpr std::uint32_t cause_bad_code = 1u << 29;
constexpr std::uint32_t cause_early_marker = 1u << 30;
constexpr std::uint32_t cause_bad_restart = 1u << 31;

enum : std::uint32_t { top_pending = 0x00, top_control = 0x04, top_version = 0x08 };
constexpr std::uint32_t formatter_version = 0x08;

enum : std::uint32_t { converter_control = 0x00, converter_matrix = 0x100 };
constexpr std::uint32_t converter_bypass = 1u << 0;

enum : std::uint32_t {
    channel_interrupt_enable = 0x04,
    coded_out_interrupt_enable = 0x0C,
    channel_row_bytes = 0x14,
    channel_band_rows = 0x18,
    channel_byte_count = 0x1C,
};
constexpr std::uint32_t row_bytes_mask = 0xFFFFF;
constexpr std::uint32_t channel_cause_end = 1u << 0;
constexpr std::uint32_t engine_config = 0x00;  // 0 switches the DMA engine off

// Inputs of the collector: the four engines, their channels' registers, the core.
constexpr unsigned channels = 4;
// Inputs 0 to 3 are the engines, 4 to 7 the registers of the same channels, and 8 is the core.
// top_registers::read() depends on this order.
constexpr unsigned core_input = 2 * channels;

std::uint32_t cause_of(jpeg_fault fault)
{
    switch (fault) {
    case jpeg_fault::none:
        break;
    case jpeg_fault::early_marker:
        return cause_early_marker;
    case jpeg_fault::bad_restart:
        return cause_bad_restart;
    case jpeg_fault::bad_code:
        return cause_bad_code;
    case jpeg_fault::bad_header:
        return cause_bad_header;
    }
    return 0;
}

}  // namespace

// Pending and clear follow enable at steps of 4: with enable at 0x04 they are at 0x08 and 0x0C.
jpeg_block::interrupt_registers::interrupt_registers(std::uint32_t size, std::uint32_t enable,
                                                     interrupt_line line)
    : register_block{size}, enable_{enable}, pending_{enable + 4}, clear_{enable + 8}, line_{line}
{
}

void jpeg_block::interrupt_registers::write(std::uint32_t offset, std::uint32_t value)
{
    // The old causes are read before the write and put back after it, so software can't set a
    // cause by writing to the pending register. Bits written to the clear register remove causes:
    // 0b101 pending and 0b001 written leaves 0b100. A write to enable passes through set_pending()
    // too, which brings the line up to date at once.
    std::uint32_t pending = read(pending_);
    if (offset == clear_)
        pending &= ~value;
    else
        register_block::write(offset, value);
    set_pending(pending);
}

void jpeg_block::interrupt_registers::raise(std::uint32_t causes)
{
    set_pending(read(pending_) | causes);
}

void jpeg_block::interrupt_registers::clear_all()
{
    set_pending(0);
}

void jpeg_block::interrupt_registers::set_pending(std::uint32_t causes)
{
    register_block::write(pending_, causes);
    // Causes that aren't enabled stay pending without moving the line, and do so as soon as they
    // are enabled.
    line_.set(causes & read(enable_));
}

// The engine takes the first udma::size bytes from `base`, and the channel's own registers take as
// many after it. The engine's callback is what wakes a block that ran out of buffers.
jpeg_block::channel::channel(jpeg_block &block, const char *name, std::uint32_t base,
                             unsigned number, udma::link_format format,
                             std::uint32_t enable_register)
    : engine{name, base, format, block.interrupts_.input(number), [&block] { block.schedule(); }},
      registers{udma::size, enable_register, block.interrupts_.input(channels + number)}
{
    attach(base + udma::size, udma::size, registers);
}

jpeg_block::top_registers::top_registers(jpeg_block &block, std::uint32_t base)
    : attached_registers{base}, block{block}
{
    attached_registers::write(top_version, version);
}

std::uint32_t jpeg_block::top_registers::read(std::uint32_t offset)
{
    // Folds a channel's two inputs into one bit. Inputs 2 and 5 give 0x24; shifted by 4 and merged
    // that is 0x26, and its low four bits are 6, for channels 1 and 2. The core's input lands on
    // bit 4 and is cut off.
    std::uint32_t inputs = block.interrupts_.status();
    return offset == top_pending ? bit_field(inputs | inputs >> channels, 0, channels)
                                 : attached_registers::read(offset);
}

void jpeg_block::top_registers::write(std::uint32_t offset, std::uint32_t value)
{
    attached_registers::write(offset, value);
    if (offset != top_control || !(value & control_reset))
        return;
    // This switches off the four engines but leaves phase_ and the coders alone, which are the
    // business of the core's own reset bit.
    for (channel *each :
         {&block.pixels_in_, &block.pixels_out_, &block.coded_in_, &block.coded_out_})
        each->engine.write(engine_config, 0);
}

// The channels and the core take their lines from interrupts_ while they are built, so it has to
// stay the first of these members in the class.
jpeg_block::jpeg_block(std::uint32_t base, interrupt_line interrupt)
    : interrupts_{interrupt},
      core_{core_size, core_interrupt_enable, interrupts_.input(core_input)},
      top_{*this, base + top_base}, converter_{base + converter_base},
      formatter_in_{base + formatter_in_base}, formatter_out_{base + formatter_out_base},
      pixels_in_(*this, "JPEG pixel input", base + pixels_in_base, 0, udma::links_with_regions,
                 channel_interrupt_enable),
      pixels_out_(*this, "JPEG pixel output", base + pixels_out_base, 1, udma::links_with_regions,
                  channel_interrupt_enable),
      coded_in_(*this, "JPEG data input", base + coded_in_base, 2, udma::plain_links,
                channel_interrupt_enable),
      coded_out_(*this, "JPEG data output", base + coded_out_base, 3, udma::plain_links,
                 coded_out_interrupt_enable)
{
    attach(base, core_size, *this);
    core_.write(core_version, version);
    formatter_in_.write(formatter_version, version);
    formatter_out_.write(formatter_version, version);
}

std::uint32_t jpeg_block::read(std::uint32_t offset)
{
    // Worked out from the phase on each read: 1 from the start of an image until its last output
    // has been taken.
    if (offset == core_status1)
        return phase_ == phase::coding || phase_ == phase::draining;
    if (offset >= window_first_codes && !(core_.read(core_control) & control_windows))
        return 0;
    return core_.read(offset);
}

void jpeg_block::write(std::uint32_t offset, std::uint32_t value)
{
    // The control bit shuts the windows to software alone: frame() and huffman_table() read core_
    // directly, so coding works with the windows closed.
    if (offset >= window_first_codes && !(core_.read(core_control) & control_windows)) {
        report_misuse("JPEG core", "table written while the windows are closed");
        return;
    }
    core_.write(offset, value);
    if (offset == core_control && (value & control_reset))
        reset();
}

void jpeg_block::reset()
{
    // Settings and tables outlive a reset; what goes is the coders, the progress of the image and
    // the pending causes. A slice that is already scheduled still comes, finds the phase idle and
    // starts an image if input is there.
    phase_ = phase::idle;
    encoder_.reset();
    decoder_.reset();
    produced_.clear();
    drained_ = band_filled_ = rows_encoded_ = 0;
    chain_is_new_ = true;
    for (interrupt_registers *each : {&core_, &pixels_out_.registers, &coded_out_.registers})
        each->clear_all();
    coded_out_.registers.write(channel_byte_count, 0);
}

// --- what the registers say

bool jpeg_block::encodes()
{
    // Read anew on each call, also through input() and output(), while the coder is chosen once at
    // the start. The bit has to stay as it is until the image has ended.
    return core_.read(core_control) & control_encode;
}

jpeg_frame::huffman_table jpeg_block::huffman_table(unsigned index, std::uint32_t lengths)
{
    jpeg_frame::huffman_table table{};
    for (unsigned length = 0; length < table.counts.size(); ++length) {
        // Without this test an unused length would get a code, since two zero window entries count
        // as 0 - 0 + 1 = 1.
        if (!bit_field(lengths, length))
            continue;
        std::uint32_t entry = 4 * (index * table.counts.size() + length);
        // Codes of one length are consecutive: 3-bit codes from 010 to 110 make 6 - 2 + 1 = 5. The
        // entry for AC 0 (index 1) and 4-bit codes (length 3) is at 4 * (16 + 3) = 0x4C.
        table.counts[length] = static_cast<std::uint8_t>(
            core_.read(window_last_codes + entry) - core_.read(window_first_codes + entry) + 1);
        std::uint32_t place = core_.read(window_symbol_places + entry);
        for (unsigned i = 0; i < table.counts[length]; ++i)
            table.symbols.push_back(static_cast<std::uint8_t>(
                core_.read(window_symbols + 4 * ((place + i) % window_symbol_count))));
    }
    return table;
}

jpeg_frame jpeg_block::frame()
{
    auto field = [this](std::uint32_t offset, unsigned first_bit, unsigned width) {
        return static_cast<int>(bit_field(core_.read(offset), first_bit, width));
    };
    jpeg_frame frame{};
    frame.width = field(core_dimensions, 0, 16);
    frame.height = field(core_dimensions, 16, 16);
    // The register holds the interval less one, and bit 31 says whether there are restarts:
    // 0x80000007 means 8 MCUs.
    frame.restart_interval = field(core_restart, 31, 1) ? field(core_restart, 0, 16) + 1 : 0;
    // The number of planes and the sampling factors are stored less one too. A sampling value of
    // 0x11 gives plane 0 the factors 2 by 2 and the other planes 1 by 1.
    for (int plane = 0; plane <= field(core_image, 28, 2); ++plane)
        frame.planes.push_back({.across = field(core_sampling, 8 * plane, 4) + 1,
                                .down = field(core_sampling, 8 * plane + 4, 4) + 1,
                                .quantisation = field(core_quantisation_choice, 2 * plane, 2),
                                .dc_table = field(core_huffman_choice, plane, 1),
                                .ac_table = field(core_huffman_choice, 4 + plane, 1)});
    // Each value takes a whole 32-bit word, in zig-zag order, and the offset runs on from one
    // table to the next.
    for (std::uint32_t offset = window_quantisation; auto &table : frame.quantisation) {
        for (std::uint8_t &value : table) {
            value = static_cast<std::uint8_t>(core_.read(offset));
            offset += 4;
        }
    }
    for (unsigned table = 0; table < frame.dc.size(); ++table) {
        frame.dc[table] = huffman_table(2 * table, field(core_dc_lengths, 16 * table, 16));
        frame.ac[table] = huffman_table(2 * table + 1, field(core_ac_lengths, 16 * table, 16));
    }
    return frame;
}

jpeg_matrix jpeg_block::matrix()
{
    if (converter_.read(converter_control) & converter_bypass)
        return std::nullopt;
    // A weight is a 14-bit signed number. Shifting it to the top and back drops the bits above it
    // and spreads its sign: 0x3D4D becomes -691.
    constexpr int unused_bits = 32 - 14;  // above a weight's sign
    std::array<int, 9> weights;
    for (std::uint32_t i = 0; i < weights.size(); ++i)
        weights[i] = static_cast<int>(converter_.read(converter_matrix + 4 * i) << unused_bits) >>
                     unused_bits;
    return weights;
}

// --- coding

void jpeg_block::schedule()
{
    // At most one slice is pending, and further calls don't put it off.
    if (!slice_.pending())
        slice_.after(slice_time);
}

// One slice. When it has to wait for a DMA engine, that engine schedules the next.
void jpeg_block::work()
{
    // The tests are separate, not a chain of else, because one slice can pass through several
    // phases: a small image may start, be coded, drain and end in a single call.
    if (phase_ == phase::idle && input().engine.has_buffer()) {
        if (encodes())
            start_encoder();
        else
            start_decoder();
    }
    // When drain() returns false nothing is scheduled here; the output engine's callback brings
    // the next slice.
    if (phase_ == phase::coding && drain()) {
        if (encoder_)
            encode();
        else
            decode();
    }
    if (phase_ == phase::draining && drain())
        end_image();
    while (phase_ == phase::ended && input().engine.has_buffer())
        input().engine.finish_link();
}

void jpeg_block::start_encoder()
{
    const jpeg_frame wanted = frame();
    row_bytes_ = pixels_in_.registers.read(channel_row_bytes) & row_bytes_mask;
    band_.resize(row_bytes_ * bit_field(pixels_in_.registers.read(channel_band_rows), 0, 6));
    // Rows must hold the pixels that the library will read: 100 pixels of three planes need 300
    // bytes. An empty band has to be turned away as well, because encode() divides by row_bytes_
    // and counts on each band to bring it nearer to the end.
    if (band_.empty() || row_bytes_ < wanted.width * wanted.planes.size()) {
        stop_on_fault(jpeg_fault::bad_header);
        return;
    }
    phase_ = phase::coding;
    encoder_.emplace(wanted, matrix());
    // The header is made even when it isn't wanted, because write_header() also starts the
    // library. Its bytes are then thrown away.
    encoder_->write_header(produced_);
    if (!(core_.read(core_control) & control_header))
        produced_.clear();
    // Faults from the constructor show up here as well, since they make write_header() do nothing.
    // The phase is set to coding earlier so that a fault can still end it.
    stop_on_fault(encoder_->fault());
}

void jpeg_block::start_decoder()
{
    phase_ = phase::coding;
    decoder_.emplace(jpeg_decoder::row_format{
        .row_bytes = pixels_out_.registers.read(channel_row_bytes) & row_bytes_mask,
        .pad_value = core_.read(core_pad_value),
        .matrix = matrix()});
    if (core_.read(core_control) & control_header)
        return;
    // The library needs a header, so the encoder makes one from the registers.
    byte_vector header;
    // No matrix is needed, as this encoder never gets a pixel.
    jpeg_encoder maker{frame(), std::nullopt};
    maker.write_header(header);
    decoder_->feed(header);
    // This must follow feed(), which takes skipped bytes off the front of what it is given. The
    // other way round, the offset would eat the header instead of the coded data.
    decoder_->skip(core_.read(core_data_offset));
    stop_on_fault(maker.fault());
}

void jpeg_block::encode()
{
    // A band may need several input buffers. While it is incomplete the slice ends without a
    // successor, and the input engine's callback schedules one.
    band_filled_ += pixels_in_.engine.take(std::span{band_}.subspan(band_filled_));
    if (band_filled_ < band_.size())
        return;
    band_filled_ = 0;
    encoder_->write_rows(band_, row_bytes_, produced_);
    // Rows count in whole bands: a height of 100 with bands of 16 ends after the seventh, at 112.
    // The encoder drops the 12 surplus rows.
    rows_encoded_ += band_.size() / row_bytes_;
    std::uint32_t height = bit_field(core_.read(core_dimensions), 16, 16);
    if (rows_encoded_ >= height) {
        encoder_->finish(produced_);
        phase_ = phase::draining;
    }
    if (!stop_on_fault(encoder_->fault()))
        schedule();
}

void jpeg_block::decode()
{
    using enum jpeg_decoder::state;
    // run() swaps its band into produced_ and discards what was there, so work() calls this after
    // drain() has returned true.
    jpeg_decoder::state state = decoder_->run(produced_);
    if (state == complete) {
        phase_ = phase::draining;
    } else if (state == failed) {
        stop_on_fault(decoder_->fault());
    } else if (state == working) {
        schedule();
    } else if (coded_in_.engine.has_buffer()) {
        std::span<std::byte> coded = coded_in_.engine.buffer();
        coded = coded.first(std::min(coded.size(), coded_bytes_per_slice));
        decoder_->feed(coded);
        // The bytes can be given back now because feed() has copied them.
        coded_in_.engine.advance(coded.size());
        schedule();
    }
}

// Moves what was produced to the output buffers. Returns true when nothing is left.
bool jpeg_block::drain()
{
    channel &out = output();
    if (std::size_t count = out.engine.put(std::span{produced_}.subspan(drained_))) {
        drained_ += count;
        // The first bytes of a chain replace the old count and later ones add to it. If a chain
        // ends after 4096 bytes, the next 1000 make the register read 1000, not 5096.
        std::uint32_t before = chain_is_new_ ? 0 : out.registers.read(channel_byte_count);
        out.registers.write(channel_byte_count, before + static_cast<std::uint32_t>(count));
        chain_is_new_ = !out.engine.is_busy();
    }
    if (drained_ < produced_.size())
        return false;
    produced_.clear();
    drained_ = 0;
    return true;
}

void jpeg_block::end_image()
{
    phase_ = phase::ended;
    output().registers.raise(channel_cause_end);
    // An image that ends inside a link closes it early. If it filled the last link exactly,
    // finishing here would close one that has no data of this image.
    if (!output().engine.at_link_start())
        output().engine.finish_link();
    core_.raise(cause_end_of_image | (encodes() ? cause_encoded : cause_decoded));
}

// Returns whether there is one.
bool jpeg_block::stop_on_fault(jpeg_fault fault)
{
    if (fault == jpeg_fault::none)
        return false;
    // Unlike end_image(), this raises just the error bit. Output still in produced_ stays there
    // until the reset, as no later slice drains it in this phase.
    phase_ = phase::ended;
    core_.raise(cause_of(fault));
    return true;
}

}  // namespace machine
