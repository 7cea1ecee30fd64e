/*
 * Wraps libjpeg so that images can be coded piece by piece between memory buffers. The encoder
 * needs write_header(), then write_rows() as often as there are rows, then finish(); its library
 * writes into a small buffer that run() empties into the caller's vector. The decoder alternates
 * between feed(), which keeps the unread input, and run(), which resumes the library until a band
 * of rows is full. Library errors jump back to fault_catcher::run(), and after the first one the
 * library isn't entered again through it. Colours are converted by libjpeg if the matrix is
 * JFIF's, and otherwise by convert().
 */
#include "machine/soc/image/jpeg_coder.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

#include <jerror.h>

namespace machine {
namespace {

// Weights are fixed-point numbers in which 4096 stands for 1.
constexpr int fraction_bits = 12;
constexpr int chroma_offset = 128;
constexpr std::size_t matrix_planes = 3;
// Only endless fill bytes make an MCU this long, and the library would read them again and again.
constexpr std::size_t most_unread_bytes = 1024 * 1024;

// JFIF's matrices, as the firmware writes them, down to the -1. The library has them built in, and
// is several times faster with them.
constexpr std::array jfif_to_ycc{1224, 2404, 466, -691, -1357, 2048, 2048, -1715, -333};
constexpr std::array jfif_to_rgb{4096, 0, 5742, 4096, -1410, -2925, 4096, 7258, -1};

enum conversion { to_ycc, to_rgb };

// Converts in place and leaves one or two bytes at the end that don't make a pixel as they are.
// White to YCbCr gives 255 * 4094 = 1043970 for the first plane, which rounds to 255, and 0 + 128
// for the second.
void convert(std::span<std::byte> pixels, const std::array<int, 9> &matrix, conversion way)
{
    const int offset_in = way == to_rgb ? chroma_offset : 0;
    const int offset_out = way == to_ycc ? chroma_offset : 0;
    for (; pixels.size() >= matrix_planes; pixels = pixels.subspan(matrix_planes)) {
        // All three inputs are copied first, because the loop below overwrites the pixel plane by
        // plane.
        const int in[] = {std::to_integer<int>(pixels[0]),
                          std::to_integer<int>(pixels[1]) - offset_in,
                          std::to_integer<int>(pixels[2]) - offset_in};
        for (std::size_t plane = 0; plane < matrix_planes; ++plane) {
            const int *weights = &matrix[plane * matrix_planes];
            int sum = weights[0] * in[0] + weights[1] * in[1] + weights[2] * in[2];
            // Adding a half before the shift rounds to the nearest value, for negative sums too.
            int value = ((sum + (1 << (fraction_bits - 1))) >> fraction_bits) +
                        (plane > 0 ? offset_out : 0);
            // Rounding can step over the edge: pure red has 2048 * 255, rounded to 128, plus the
            // offset 128, which is 256 and has to become 255.
            pixels[plane] = static_cast<std::byte>(std::clamp(value, 0, 255));
        }
    }
}

// Turns the library's errors, and its warnings about damaged data, into a fault.
struct fault_catcher : jpeg_error_mgr {
    // jpeg_std_error() fills in the whole handler table, so the own handlers must be set after it.
    fault_catcher()
    {
        jpeg_std_error(this);
        error_exit = [](j_common_ptr coder) { leave(coder, jpeg_fault::bad_header); };
        emit_message = [](j_common_ptr coder, int) {
            // Warnings other than these three, and trace messages, are dropped and decoding goes
            // on. The cases need no break because leave() doesn't return.
            switch (coder->err->msg_code) {
            case JWRN_HIT_MARKER:
                leave(coder, jpeg_fault::early_marker);
            case JWRN_MUST_RESYNC:
                leave(coder, jpeg_fault::bad_restart);
            case JWRN_HUFF_BAD_CODE:
                leave(coder, jpeg_fault::bad_code);
            }
        };
    }

    // A fault jumps out of `calls`, which must hold nothing that has a destructor.
    template <typename Calls>
    void run(Calls calls)
    {
        // The first fault stays. A jump may have left the library in the middle of a call, so it
        // must not be entered again.
        if (fault != jpeg_fault::none)
            return;
        // The jump is valid only while this function is active, so library calls that may fail
        // belong inside `calls`. There is one way_out, so runs must not be nested.
        if (setjmp(way_out) == 0)
            calls();
    }

    [[noreturn]] static void leave(j_common_ptr coder, jpeg_fault fault)
    {
        auto &self = *static_cast<fault_catcher *>(coder->err);
        self.fault = fault;
        std::longjmp(self.way_out, 1);
    }

    jpeg_fault fault = jpeg_fault::none;
    std::jmp_buf way_out;
};

// Serves for coded data as well as pixels, since the library's samples and coded octets are both
// unsigned char.
JSAMPROW samples(std::byte *bytes)
{
    return reinterpret_cast<JSAMPROW>(bytes);
}

// For each place of a block in zig-zag order, its place in rows.
constexpr auto natural_order = [] {
    // Walks the 15 diagonals, odd ones downwards and even ones upwards, and leaves out places
    // beyond the block. The order begins 0, 1, 8, 16, 9, 2.
    std::array<int, DCTSIZE2> order{};
    std::size_t next = 0;
    for (int diagonal = 0; diagonal < 2 * DCTSIZE - 1; ++diagonal) {
        for (int step = 0; step <= diagonal; ++step) {
            int row = diagonal % 2 != 0 ? step : diagonal - step;
            if (row < DCTSIZE && diagonal - row < DCTSIZE)
                order[next++] = row * DCTSIZE + diagonal - row;
        }
    }
    return order;
}();

void load_huffman_table(JHUFF_TBL &table, const jpeg_frame::huffman_table &from)
{
    // A table without symbols keeps the standard one that jpeg_set_defaults() loaded.
    if (from.symbols.empty())
        return;
    // The library counts codes of n bits in bits[n] and doesn't use bits[0], hence the shift by
    // one.
    std::ranges::copy(from.counts, table.bits + 1);
    std::copy_n(from.symbols.begin(), std::min(from.symbols.size(), sizeof table.huffval),
                table.huffval);
}

}  // namespace

// --- the encoder

struct jpeg_encoder::library : jpeg_destination_mgr {
    library(const jpeg_frame &frame, const jpeg_matrix &matrix) : jpeg_destination_mgr{}
    {
        // Nothing to do at either end: the buffer is ready from the constructor on, and run()
        // collects what is left in it.
        init_destination = term_destination = [](j_compress_ptr) {};
        // The library calls this when the buffer is full and doesn't keep free_in_buffer up to
        // date for it, so the whole buffer is handed over.
        empty_output_buffer = [](j_compress_ptr coder) -> boolean {
            static_cast<library *>(coder->dest)->hand_over(0);
            return TRUE;
        };
        next_output_byte = samples(buffer.data());
        free_in_buffer = buffer.size();
        coder.err = &errors;
        errors.run([&] {
            // Creation clears the structure except for its error handler. So `err` is set before
            // it and `dest` after it.
            jpeg_create_compress(&coder);
            coder.dest = this;
            // The planes come first: jpeg_set_defaults() in there allocates the Huffman tables
            // that set_tables() fills.
            set_planes(frame, matrix);
            set_tables(frame);
        });
    }
    ~library() { jpeg_destroy_compress(&coder); }

    void set_planes(const jpeg_frame &frame, const jpeg_matrix &matrix)
    {
        coder.image_width = frame.width;
        coder.image_height = frame.height;
        coder.input_components = static_cast<int>(frame.planes.size());
        bool is_color = frame.planes.size() == matrix_planes;
        if (!is_color) {
            // With other than three planes the samples are coded as they come, and the matrix
            // isn't used.
            coder.in_color_space = JCS_UNKNOWN;
        } else if (matrix == jfif_to_ycc) {
            coder.in_color_space = JCS_RGB;
        } else {
            coder.in_color_space = JCS_YCbCr;
            // May be empty, when the converter is bypassed; the pixels then count as YCbCr
            // already.
            own_matrix = matrix;
        }
        // This derives the coded colour space from in_color_space, so that must be known by now.
        // It also resets the restart interval, the JFIF flag and the components' settings, so
        // those can only follow.
        jpeg_set_defaults(&coder);
        coder.write_JFIF_header = FALSE;
        coder.restart_interval = frame.restart_interval;
        for (int index = 0; index < coder.input_components; ++index) {
            const jpeg_frame::plane &plane = frame.planes[index];
            jpeg_component_info &component = coder.comp_info[index];
            component.component_id = index + 1;
            component.h_samp_factor = plane.across;
            component.v_samp_factor = plane.down;
            component.quant_tbl_no = plane.quantisation;
            component.dc_tbl_no = plane.dc_table;
            component.ac_tbl_no = plane.ac_table;
        }
    }

    void set_tables(const jpeg_frame &frame)
    {
        for (int table = 0; const auto &zig_zag : frame.quantisation) {
            unsigned values[DCTSIZE2];
            // The registers hold zig-zag order, but jpeg_add_quant_table() expects rows.
            for (int i = 0; i < DCTSIZE2; ++i)
                values[natural_order[i]] = zig_zag[i];
            // A scale of 100 percent keeps the values, except that the library raises a 0 to 1.
            jpeg_add_quant_table(&coder, table++, values, 100, TRUE);
        }
        for (std::size_t table = 0; table < frame.dc.size(); ++table) {
            load_huffman_table(*coder.dc_huff_tbl_ptrs[table], frame.dc[table]);
            load_huffman_table(*coder.ac_huff_tbl_ptrs[table], frame.ac[table]);
        }
    }

    template <typename Calls>
    void run(byte_vector &output, Calls calls)
    {
        // hand_over() also runs from inside the library, through empty_output_buffer, and finds
        // the caller's vector here.
        coded = &output;
        errors.run(calls);
        // Passes on the part-filled buffer: of 5000 bytes, 4096 went out when it was full, and the
        // other 904 go now, with 3192 bytes unused.
        hand_over(free_in_buffer);
    }

    void hand_over(std::size_t unused)
    {
        coded->insert(coded->end(), buffer.begin(), buffer.end() - unused);
        next_output_byte = samples(buffer.data());
        free_in_buffer = buffer.size();
    }

    void write_row(std::byte *pixels)
    {
        JSAMPROW row = samples(pixels);
        // The last band may reach below the image; its surplus rows end here.
        if (coder.next_scanline < coder.image_height)
            jpeg_write_scanlines(&coder, &row, 1);
    }

    fault_catcher errors;
    jpeg_compress_struct coder{};
    jpeg_matrix own_matrix;  // if the library doesn't convert
    std::array<std::byte, 4096> buffer;
    byte_vector *coded = nullptr;
};

jpeg_encoder::jpeg_encoder(const jpeg_frame &frame, const jpeg_matrix &matrix)
    : library_{std::make_unique<library>(frame, matrix)}
{
}

jpeg_encoder::~jpeg_encoder() = default;

void jpeg_encoder::write_header(byte_vector &coded)
{
    library_->run(coded, [&] {
        // TRUE has the quantisation and Huffman tables written out in full.
        jpeg_start_compress(&library_->coder, TRUE);
        jpeg_write_scanlines(&library_->coder, nullptr, 0);  // writes all up to the scan's data
    });
}

// Overwrites the caller's rows when it converts them itself. `row_bytes` must not be 0, or the
// loop wouldn't end; start_encoder() sees to that.
void jpeg_encoder::write_rows(std::span<std::byte> rows, std::size_t row_bytes, byte_vector &coded)
{
    library_->run(coded, [&] {
        for (; rows.size() >= row_bytes; rows = rows.subspan(row_bytes)) {
            if (library_->own_matrix)
                convert(rows.first(row_bytes), *library_->own_matrix, to_ycc);
            library_->write_row(rows.data());
        }
    });
}

void jpeg_encoder::finish(byte_vector &coded)
{
    jpeg_compress_struct &coder = library_->coder;
    // Allocated outside the lambda, because a fault's jump would skip its destructor there.
    byte_vector blank(std::size_t{coder.image_width} * coder.input_components);
    library_->run(coded, [&] {
        // Matters if the height register was lowered after the header was written. With 100 rows
        // announced, 40 written and MCUs 16 rows high, blank rows fill up to 48.
        while (coder.next_scanline < coder.image_height &&
               coder.next_scanline % (coder.max_v_samp_factor * DCTSIZE) != 0)
            library_->write_row(blank.data());
        // The library refuses to finish an image that lacks rows, so it is told that the rows so
        // far are all. The header that is already out keeps its height.
        coder.image_height = coder.next_scanline;
        jpeg_finish_compress(&coder);
    });
}

jpeg_fault jpeg_encoder::fault() const
{
    return library_->errors.fault;
}

// --- the decoder. The library suspends when the input runs dry, and goes on after feed().

struct jpeg_decoder::library : jpeg_source_mgr {
    explicit library(const row_format &format) : jpeg_source_mgr{}, format{format}
    {
        init_source = term_source = [](j_decompress_ptr) {};
        // FALSE makes the library suspend: it returns to its caller and later resumes from the
        // last point that it had completed.
        fill_input_buffer = [](j_decompress_ptr) -> boolean { return FALSE; };
        skip_input_data = [](j_decompress_ptr coder, long count) {
            auto &self = *static_cast<library *>(coder->src);
            auto wanted = static_cast<std::size_t>(std::max(count, 0l));
            std::size_t at_hand = std::min(wanted, self.bytes_in_buffer);
            self.next_input_byte += at_hand;
            self.bytes_in_buffer -= at_hand;
            // Bytes that haven't come yet are left for feed() to drop: skipping 1000 with 300 at
            // hand leaves 700.
            self.to_skip = wanted - at_hand;
        };
        // The library's own routine warns of a wrong restart marker before it resyncs, and that
        // warning becomes the fault bad_restart.
        resync_to_restart = jpeg_resync_to_restart;
        coder.err = &errors;
        errors.run([&] { jpeg_create_decompress(&coder); });
        coder.src = this;
    }
    ~library() { jpeg_destroy_decompress(&coder); }

    bool start()
    {
        // After a suspension start() is called again, and the library goes on within the header.
        if (jpeg_read_header(&coder, TRUE) == JPEG_SUSPENDED)
            return false;
        // Progressive images count as having several scans too. Which error code is used doesn't
        // matter, since error_exit turns them all into bad_header.
        if (coder.arith_code || jpeg_has_multiple_scans(&coder))
            ERREXIT(&coder, JERR_NOT_COMPILED);
        bool is_color = coder.num_components == matrix_planes;
        if (is_color)
            coder.jpeg_color_space = JCS_YCbCr;  // whatever the markers say
        // Equal colour spaces keep the library from converting.
        coder.out_color_space = coder.jpeg_color_space;
        if (is_color && format.matrix == jfif_to_rgb)
            coder.out_color_space = JCS_RGB;
        else if (is_color)
            own_matrix = format.matrix;
        // The result can be ignored, because for a single scan this step doesn't wait for input.
        jpeg_start_decompress(&coder);

        // A single plane isn't interleaved, so its MCU is one block.
        band_rows = coder.num_components == 1 ? DCTSIZE : coder.max_v_samp_factor * DCTSIZE;
        image_row.resize(std::size_t{coder.output_width} * coder.output_components);
        make_pad_row();
        return true;
    }

    void make_pad_row()
    {
        const std::size_t planes = coder.output_components;
        pad_row.resize(format.row_bytes);
        for (std::size_t i = 0; i < pad_row.size(); ++i) {
            // The pad value's lowest byte belongs to the last plane. With three planes 0x112233
            // repeats as 11, 22, 33; with one plane it gives 33 throughout. Planes beyond the
            // fourth from the end get 0.
            const std::size_t byte = planes - 1 - i % planes;
            const bool has_value = byte < sizeof format.pad_value;
            pad_row[i] = static_cast<std::byte>(has_value ? format.pad_value >> 8 * byte : 0);
        }
        // The pad value is given in YCbCr, so it needs converting here even when the library
        // converts the image's own rows.
        if (planes == matrix_planes && format.matrix)
            convert(pad_row, *format.matrix, to_rgb);
    }

    // Returns false when the input has run dry.
    bool fill_band()
    {
        // `band` keeps its finished rows when the input runs dry, and the next call continues
        // after them.
        while (band.size() < band_rows * format.row_bytes) {
            std::size_t used = 0;
            // Below the image `used` stays 0 and the row is padding alone: an image 100 rows high
            // in bands of 16 ends with 4 real rows and 12 padded ones.
            if (coder.output_scanline < coder.output_height) {
                JSAMPROW row = samples(image_row.data());
                if (jpeg_read_scanlines(&coder, &row, 1) == 0)
                    return false;
                if (own_matrix)
                    convert(image_row, *own_matrix, to_rgb);
                used = std::min(image_row.size(), format.row_bytes);
            }
            band.insert(band.end(), image_row.begin(), image_row.begin() + used);
            // Padding is taken from the same position in pad_row, not from its start, so the
            // planes stay in step.
            band.insert(band.end(), pad_row.begin() + used, pad_row.end());
        }
        return true;
    }

    row_format format;
    fault_catcher errors;
    jpeg_decompress_struct coder{};
    jpeg_matrix own_matrix;  // if the library doesn't convert
    byte_vector input;       // its last bytes_in_buffer bytes are unread
    std::size_t to_skip = 0;
    std::size_t band_rows = 0;  // 0 until the header has been read
    byte_vector image_row, pad_row, band;
};

jpeg_decoder::jpeg_decoder(const row_format &format) : library_{std::make_unique<library>(format)}
{
}

jpeg_decoder::~jpeg_decoder() = default;

void jpeg_decoder::feed(std::span<const std::byte> coded)
{
    library &self = *library_;
    std::size_t skipped = std::min(self.to_skip, coded.size());
    self.to_skip -= skipped;
    // Bytes the library has read go first, while bytes_in_buffer still tells how many it hasn't.
    // After a suspension these include the start of an unfinished MCU, which it will read again.
    self.input.erase(self.input.begin(), self.input.end() - self.bytes_in_buffer);
    self.input.insert(self.input.end(), coded.begin() + skipped, coded.end());
    // Inserting may have moved the vector, so the library's pointer has to be set anew.
    self.next_input_byte = samples(self.input.data());
    self.bytes_in_buffer = self.input.size();
    if (self.input.size() > most_unread_bytes)
        self.errors.fault = jpeg_fault::bad_code;
}

void jpeg_decoder::skip(std::size_t count)
{
    // Counts from the next feed() on; bytes already in `input` aren't touched.
    library_->to_skip += count;
}

jpeg_decoder::state jpeg_decoder::run(byte_vector &rows)
{
    library &self = *library_;
    bool has_band = false;
    self.errors.run([&] {
        // band_rows doubles as the mark that start() has succeeded, so the header is read once.
        bool has_header = self.band_rows != 0 || self.start();
        has_band = has_header && self.fill_band();
    });
    if (fault() != jpeg_fault::none)
        return state::failed;
    if (!has_band)
        return state::needs_input;
    // The caller gets the band without a copy, and its old storage serves for the next one. What
    // `rows` held before is lost.
    rows.swap(self.band);
    self.band.clear();
    // The image is complete with its last row; the end marker isn't waited for.
    return self.coder.output_scanline < self.coder.output_height ? state::working : state::complete;
}

jpeg_fault jpeg_decoder::fault() const
{
    return library_->errors.fault;
}

}  // namespace machine
