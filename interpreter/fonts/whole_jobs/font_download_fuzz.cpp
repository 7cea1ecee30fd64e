// Downloads damaged fonts in PCL 5 or PCL XL, and prints with them.
//
// Random bytes hardly get past checksums and size fields. So the input chooses steps, and says how
// to damage the intact data of each; the framing is computed afterwards.
#include "interpreter/alone/fuzzing.h"
#include "interpreter/fonts/whole_jobs/downloads_fixture.h"

namespace {

using namespace font_jobs;

// Bounds the length of a job; input beyond the last step is ignored.
constexpr int most_steps = 40;
// The MediaSize for PCL XL, matching the "A6" that is given to PCL 5.
constexpr int a6 = 17;
// 0x3042 falls within the galley range of more_segments(), and `unencoded` makes glyphs that serve
// only as parts or substitutes.
constexpr int codes[] = {'A', 'B', ' ', 0xe9, 0, 0x3042, 0xfffe, unencoded};  // of characters

// Turns the input into a job by reading it from front to back, so the same input gives the same
// job. Damaged data goes into a local before code() is called, because C++ leaves the order of
// function arguments open, and a saved input must mean the same with every compiler.
class job_writer {
public:
    explicit job_writer(byte_span input) : in(input) {}

    string job()
    {
        bool is_xl = flag();
        // Chosen once, before any header or character is made, since all of them are built from
        // this font.
        font = {.em = pick<int>({2048, 1000, 16, 16384}), .has_metrics = !flag()};
        // Every job starts with a header and a selected font, so that even a short input has
        // something to print with.
        string steps =
            is_xl ? xl_header() + xl::font(pxl::name, 100) + xl::move(600, 900) : pcl_header(1);
        for (int i = 0; i < most_steps && in.left() > 0; ++i)
            steps += is_xl ? xl_step() : pcl_step();
        return is_xl ? xl::job(xl::page(steps, xl::u8(xl::MediaSize, a6))) : pcl::job(steps, "A6");
    }

private:
    bool flag() { return in.u8() & 1; }
    int code() { return codes[in.u8() % std::size(codes)]; }
    glyph_id glyph() { return glyph_id(in.u8() % GLYPH_COUNT); }
    string number(int limit) { return std::to_string(in.be16() % limit); }

    template <class T = string>
    T pick(std::initializer_list<T> choices)
    {
        // All choices are built before one is picked. Those that call number() therefore use up
        // input even when they are not chosen.
        return choices.begin()[in.u8() % choices.size()];
    }

    // Most pieces stay intact, since PCL XL ends a job at its first error.
    string damaged(string data)
    {
        // Gives -11 to 4, so only remainders 12 to 15 cause edits: a byte of 14 makes 3, a byte of
        // 5 none. Three quarters of the byte values leave the data intact.
        for (int edits = in.u8() % 16 - 11; edits > 0; --edits) {
            // The + 1 lets an edit fall at the very end, and avoids a division by zero when the
            // data is empty.
            std::size_t at = in.be16() % (data.size() + 1), kind = in.u8() % 8;
            if (kind == 0)
                data.resize(at);
            else if (kind == 1)
                data.insert(at, in.text(in.u8()));
            else {
                // Kinds 2 to 7 overwrite one byte or two, as many fields are 16 bits wide. At the
                // end of the data this appends instead.
                std::size_t length = kind % 2 ? 2 : 1;
                data.replace(at, length, in.text(length));
            }
        }
        return data;
    }

    // Galley characters, vertical glyphs, character enhancement and complement, and segments that
    // one of the languages ignores or refuses.
    string more_segments()
    {
        string all;
        // Up to three segments, and the same one may come twice.
        for (int count = in.u8() % 4; count > 0; --count)
            all += pick({segment("GC", be16({0, 'A', 1, 0x3000, 0x30ff, 'B'})),
                         segment("VT", be16({DASH, ROUND, 0xffff, 0xffff})),
                         segment("CE", be16({0xffff, 0xffff, 0xffff, 0})),
                         segment("CC", string(8, 0)), segment("VR", be16({0, -200})),
                         segment("TF", be16({2, 3, 4})), segment("VE", be16({1, 0, 9}))});
        return all;
    }

    string pcl_header(int id)
    {
        constexpr std::size_t technology_offset = 70;
        string two_byte_bitmaps = pcl::descriptor(pcl::universal, FONT_TWOBYTE, 200) +
                                  segment("BR", be16({300, 300})) + null_segment;
        // The descriptor is made for a universal font, and this byte turns it into one of bitmaps.
        two_byte_bitmaps[technology_offset] = static_cast<char>(pxl::bitmap_technology);
        string header = pick({pcl::truetype_header(font), pcl::bitmap_header(300),
                              pcl::truetype_header(font, pcl::universal, more_segments()),
                              pcl::bitmap_header(1200), two_byte_bitmaps});
        return pcl::send_header(damaged(header), id) + "\033(" + std::to_string(id) + "X";
    }

    string pcl_step()
    {
        switch (in.u8() % 8) {
        case 0:
            // The IDs 0 to 2 are the same that number(3) gives below, so later commands often meet
            // a font that exists.
            return pcl_header(in.u8() % 3);
        case 1:
        case 2: {
            string data = damaged(pcl::truetype_character(font, glyph()));
            return pcl::send_character(code(), data);
        }
        case 3: {
            string data = damaged(pcl::bitmap_character());
            return pcl::send_character(code(), data);
        }
        case 4:  // deletes and copies fonts, sets the font ID, and selects by ID, size and weight
            return pick({"\033*c" + number(7) + "F", "\033*c" + number(3) + "D",
                         "\033(" + number(3) + "X", "\033(s" + number(1000) + "V\033(1X",
                         "\033(s" + number(40) + "H\033(1X", "\033(s" + number(8) + "B"});
        case 5:  // two-byte codes, vertical text, rotation, underlining, symbol set, labels and so
                 // on
            return pick<const char *>(
                {"\033&t21P", "\033&c-1T", "\033&a90P", "\033&a180P", "\033&l1O", "\033&d3D",
                 "\033(19U", "\033(s1S", "\033(3@", "\033*c5F\033E", "\033*s4t0u0I\033*s4I",
                 "\033%1BFI1;DI1,2;SL1;LBAB\3\033%1A", "\033%1BFI1;CF1,1;SI2,3;LBAB\3\033%1A"});
        default:
            // Each text starts at the same position, so it stays on the small page however many
            // steps came before.
            return "\033*p300x300YAB\b_ " + be16({code()});
        }
    }

    string xl_header()
    {
        return pxl::send_header(damaged(pick({pxl::truetype_header(font, more_segments()),
                                              pxl::bitmap_header(300), pxl::bitmap_header(600)})));
    }

    // A TrueType character says its size. Mostly that is put right, or damage would end there.
    string xl_character()
    {
        glyph_id id = glyph();
        string data = damaged(pxl::truetype_character(font, id, in.u8() % 3));
        // Bytes 2 and 3 hold the size of all that follows the first two bytes: 40 bytes of data
        // give 38. Shorter data has no complete field to correct. One byte value in 256 leaves the
        // size as the damage made it.
        if (data.size() >= 4 && in.u8() != 0xff)
            data.replace(2, 2, be16({int(data.size()) - 2}));
        return data;
    }

    string xl_step()
    {
        using namespace xl;
        switch (int kind = in.u8() % 8) {
        case 0:
            // All headers use one name, so the old font is removed before the next one comes, and
            // the new one is then selected.
            return op(RemoveFont, text(FontName, pxl::name)) + xl_header() +
                   xl::font(pxl::name, 100);
        case 1:
        case 2:
        case 3: {
            string data = kind == 3 ? damaged(pxl::bitmap_character()) : xl_character();
            return pxl::send_character(code(), data);
        }
        case 4:
            return xl::font(pxl::name, in.be16() / 8.f);
        case 5: {
            // Signed, from -128 to just under 128 in steps of 1/256: 0x0180 gives 1.5 and 0xff00
            // gives -1. Zero and negative scales are thus tried too.
            float value = std::int16_t(in.be16()) / 256.f;
            return pick({op(SetCharAngle, real(CharAngle, value)),
                         op(SetCharScale, reals(CharScale, value, 1)),
                         op(SetCharShear, reals(CharShear, value, 0)),
                         op(SetCharBoldValue, real(CharBoldValue, value)),
                         op(SetPageScale, reals(PageScale, value, value)),
                         op(SetPageRotation, s16(PageAngle, 90)),
                         op(SetCharAttributes, u8(WritingMode, 1)),
                         op(SetCharSubMode, text(CharSubModeArray, "\1")), op(PushGS), op(PopGS)});
        }
        default:
            // TextPath only adds the outlines to the path; PaintPath then draws them.
            return op(kind == 6 ? Text : TextPath, pxl::codes({'A', 'B', code()})) + op(PaintPath);
        }
    }

    byte_reader in;
    truetype_font font;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t *data, std::size_t size)
{
    // The job is complete before the interpreter sees any of it.
    interpreter_fuzz_job(job_writer({data, size}).job(), {.interrupt_points = 20000});
    return 0;
}
