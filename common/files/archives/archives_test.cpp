/*
 * Tests the unpacking and listing of tar archives, and the inflating of single zlib blocks.
 * entry() and long_name() build archives in memory, so that a test can join, compress or damage
 * them; unpack() puts the result on the data volume and runs the shell command on it. The tests
 * then compare the printed text and the files under /tmp with what they expect. The block test at
 * the end needs no files and calls z_decompress_data() directly.
 */
#include <zlib.h>

#include "common/base/shell/cmd.h"
#include "common/files/archives/tar_header.h"
#include "common/files/archives/z_decompress_archive.h"
#include "common/files/archives/z_decompress_data.h"
#include "common/files/ufs/files_fixture.h"
#include "testing/command.h"
#include "testing/gzip.h"

using testing::HasSubstr;

// --- archives

namespace {

constexpr char tar_symbolic_link = '2';
constexpr unsigned modified_s = 24 * 3600 + 3661;  // 1970/01/02 01:01:01

std::string entry(const std::string &name, const std::string &data = "", char type = tar_file)
{
    tar_header header{};
    // copy() adds no final zero: a shorter name gets it from the zeroed header, while one of 100
    // characters fills the field.
    name.copy(header.name, sizeof(header.name));
    std::snprintf(header.mode, sizeof(header.mode), "%07o", type == tar_directory ? 0755 : 0640);
    // Numbers are octal text: 5 bytes of data give "00000000005".
    std::snprintf(header.size, sizeof(header.size), "%011zo", data.size());
    std::snprintf(header.modified, sizeof(header.modified), "%011o", modified_s);
    header.type = type;
    std::string block{reinterpret_cast<char *>(&header), sizeof(header)};
    block += data;
    // Pads with zeros to whole blocks: a header of 512 bytes and 5 bytes of data make 517, which
    // become 1024.
    block.resize((block.size() + tar_block_size - 1) / tar_block_size * tar_block_size);
    return block;
}

// The data of such an entry is the name for the entry after it. The final zero belongs to the data
// and counts in its size.
std::string long_name(const std::string &name, char type = tar_long_name)
{
    return entry("././@LongLink", name + '\0', type);
}

}  // namespace

class Archive : public files_test {
protected:
    void SetUp() override
    {
        files_test::SetUp();
        cmd_init();
        zarch_cmd_register();
    }

    // Returns what the command printed, without the end that every command has.
    static std::string run(const std::string &line)
    {
        std::string text = run_command(line.c_str());
        // Without that end rfind() returns npos, and the whole text is kept.
        return text.substr(0, text.rfind("\r\n\r\n"));
    }

    // Unpacks to /tmp and returns what was printed.
    static std::string unpack(const std::string &archive)
    {
        datafs_add_file("/a.tgz", archive.data(), archive.size(), false);
        return run("zarch decomp /data/a.tgz /tmp");
    }

    static ufs_stat_t status(const char *path)
    {
        ufs_stat_t status{};
        ufs_stat(nullptr, path, &status);
        return status;
    }
};

TEST_F(Archive, unpacks_files_with_their_directories_times_and_modes)
{
    // Fills 195 blocks of 512 bytes and part of another.
    std::string large(100000, 'x');
    EXPECT_EQ(unpack(gzip(entry("dir/", "", tar_directory) + entry("dir/a", "hello") +
                          entry("deep/er/b", large) + entry("empty"))),
              "Extracting /tmp/dir/a\nExtracting /tmp/deep/er/b\nExtracting /tmp/empty\n");
    EXPECT_EQ(read("/tmp/dir/a"), "hello");
    EXPECT_EQ(status("/tmp/dir/a").mode, 0640u);
    EXPECT_EQ(status("/tmp/dir/a").mtime, modified_s);
    // Holds although dir/a was written into the directory after the directory's own entry.
    EXPECT_EQ(status("/tmp/dir").mtime, modified_s);
    // The archive has no entry for deep/er, so the directories had to be made for the file.
    EXPECT_EQ(read("/tmp/deep/er/b"), large);
    EXPECT_EQ(read("/tmp/empty"), "");
}

TEST_F(Archive, is_listed)
{
    write("/tmp/a.tar", entry("dir", "", tar_directory) + entry("dir/a", "hello") +
                            entry("link", "", tar_symbolic_link));
    EXPECT_EQ(run("zarch list /tmp/a.tar"),
              "    date      time     size                       file\n"
              " ---------- -------- --------- -------------------------------------\n"
              " 1970/01/02 01:01:01     <dir> dir\n"
              " 1970/01/02 01:01:01         5 dir/a\n"
              " 1970/01/02 01:01:01     <---> link\n");
}

TEST_F(Archive, is_unpacked_beside_itself)
{
    // Two gzip members are read as one archive. The zeros behind them can't start a member and
    // count as padding.
    write("/tmp/a.tgz", gzip(entry("n", "1")) + gzip(entry("m", "2")) + std::string(99, 0));
    EXPECT_EQ(run("zarch decomp /tmp/a.tgz"), "Extracting /tmp//n\nExtracting /tmp//m\n");
}

TEST_F(Archive, holds_long_names)
{
    // 151 characters, of which the header of the entry itself holds the first 100.
    std::string name = std::string(60, 'd') + '/' + std::string(90, 'n');
    EXPECT_EQ(unpack(long_name("far/away", tar_long_link) + long_name(name) +
                     entry(name.substr(0, 100), "1")),
              "Extracting /tmp/" + name + "\n");
    // The header must repeat the start of the long name, which "other" doesn't.
    EXPECT_EQ(unpack(long_name(name) + entry("other", "1")), "untgz: bad long name\n");
    EXPECT_EQ(unpack(entry(std::string(100, 'x'))),
              "Extracting /tmp/" + std::string(100, 'x') + "\n");
}

// The lengths count themselves and the newline: "20 mtime=1798272398" has 19 characters and the
// newline makes 20. Neither header may become a file.
TEST_F(Archive, may_say_more_than_is_understood)
{
    // Extended headers hold records: the record's length, a keyword and a value.
    EXPECT_EQ(unpack(entry("all", "25 comment=for all files\n", tar_extended_global) +
                     entry("a", "20 mtime=1798272398\n", tar_extended) + entry("a", "1")),
              "Extracting /tmp/a\n");
    EXPECT_EQ(list("/tmp"), "a ");
}

TEST_F(Archive, never_writes_outside_its_target)
{
    // Both kinds of slash count, and ".." is refused at the start, in the middle and at the end.
    for (const char *name : {"../out", "a/../../out", "..\\out", "..", "a/.."}) {
        EXPECT_THAT(unpack(entry(name, "x")), HasSubstr("Couldn't create")) << name;
        EXPECT_THAT(unpack(entry(name, "", tar_directory)), HasSubstr("Couldn't create")) << name;
    }
    // Two dots within a name are harmless, and a leading slash still leads below the target.
    EXPECT_EQ(unpack(entry(std::string(90, 'x'), "y") + entry("/a..b")),
              "Extracting /tmp/" + std::string(90, 'x') + "\nExtracting /tmp//a..b\n");
    // The refused names left nothing behind, not even the directory "a".
    EXPECT_EQ(list("/tmp"), std::string(90, 'x') + " a..b ");
}

TEST_F(Archive, ends_where_it_is_damaged)
{
    std::string good = entry("good", "1");
    std::string bad_mode = entry("bad");
    bad_mode[offsetof(tar_header, mode)] = 'z';
    std::string bad_size = entry("bad");
    bad_size[offsetof(tar_header, size)] = '-';
    std::string lies = entry("lies", "1");
    // Eleven sevens in octal are 8589934591 bytes, more than 32 bits hold, where one block
    // follows.
    lies.replace(offsetof(tar_header, size), 11, "77777777777");
    // A gzip member ends with a checksum and its size, of four bytes each.
    std::string packed = gzip(good + entry("more", std::string(5000, 'x')));
    std::string flipped = packed;
    flipped[flipped.size() - 6] ^= 1;  // in the checksum

    // Cutting off 9 bytes takes the checksum, the size and the last byte of the compressed data.
    const std::pair<std::string, const char *> cases[] = {
        {good + bad_mode, "broken archive"},
        {good + bad_size, "broken archive"},
        {good + lies, "broken archive"},
        {good + "short", "broken archive"},
        {good + entry("long", std::string(512, 'x'), tar_long_name), "broken archive"},
        {packed.substr(0, packed.size() - 9), "unexpected end of file"},
        {flipped, "incorrect data check"},
    };
    for (const auto &[archive, fault] : cases) {
        EXPECT_THAT(unpack(archive), testing::EndsWith(std::string{"untgz: "} + fault + "\n"));
        // What came before the damage stays unpacked. It is deleted afterwards so that the next
        // case has to bring it again.
        EXPECT_EQ(status("/tmp/good").mode, 0640u);
        ufs_unlink(nullptr, "/tmp/good");
    }
}

TEST_F(Archive, leaves_no_file_that_didnt_fit)
{
    ufs_statvfs_t volume;
    ufs_statvfs(nullptr, "/tmp", &volume);
    // A file takes one sector more than its data. So there is room for 1024 bytes of "big".
    constexpr std::uint64_t free_sectors = 3;
    // The last 1 is the sector that "filling" takes beyond its data. Of the 3 left, "big" needs
    // one for itself and gets two of data, so its third block fails.
    std::uint64_t filling = volume.sectors - volume.used_sectors - free_sectors - 1;
    EXPECT_EQ(write("/tmp/filling", std::string(filling * volume.sector_size, 'x')), 0);
    EXPECT_EQ(unpack(entry("big", std::string(2000, 'x')) + entry("small", "1")),
              "Extracting /tmp/big\n"
              "untgz: Error writing 512 bytes to /tmp/big -- wrote -1 skipping\n"
              "Extracting /tmp/small\n");
    // Deleting "big" freed the sectors that "small" then needed.
    EXPECT_EQ(list("/tmp"), "filling small ");
}

TEST_F(Archive, must_have_a_whole_path_and_the_right_ending)
{
    for (const char *path : {"/tmp/x.tgz", "/tmp/x.tar.gz", "/tmp/x.zip", "/tmp/a.tar.b.tar"})
        write(path, entry("n"));
    // The file is a plain tar in spite of its name: the content decides whether to inflate.
    EXPECT_EQ(z_decompress_archive("/tmp/x.tgz", nullptr), 1);
    EXPECT_EQ(z_decompress_archive("/tmp/x.tar.gz", "/tmp"), 1);
    EXPECT_EQ(z_decompress_archive("/tmp/x.tgz", "tmp"), 0);
    EXPECT_EQ(z_decompress_archive("tmp/x.tgz", nullptr), 0);
    EXPECT_EQ(z_decompress_archive("/tmp/x.zip", nullptr), 0);
    EXPECT_EQ(z_decompress_archive("/tmp/a.tar.b.tar", nullptr), 0);
    EXPECT_EQ(z_decompress_archive("/tmp/none.tgz", nullptr), 0);
    EXPECT_EQ(z_list_archive("/tmp/none.tgz"), 0);
}

// --- blocks

class Inflating : public board_test {};

TEST_F(Inflating, needs_the_exact_size)
{
    const std::string text(3000, 't');
    std::string block(compressBound(text.size()), '\0');
    // Goes in as the room available and comes back as the length used.
    uLongf size = block.size();
    compress(reinterpret_cast<Bytef *>(block.data()), &size,
             reinterpret_cast<const Bytef *>(text.data()), text.size());
    auto block_size = static_cast<std::uint32_t>(size);

    // One byte more than the text, so that the call with 3001 has room.
    std::string result(3001, '\0');
    EXPECT_EQ(z_decompress_data(block.data(), block_size, result.data(), 3000), 0);
    EXPECT_EQ(result.substr(0, 3000), text);
    // Bytes behind the end of the compressed data do no harm, but the inflated size must match
    // exactly.
    EXPECT_EQ(z_decompress_data(block.data(), block_size + 5, result.data(), 3000), 0);
    EXPECT_EQ(z_decompress_data(block.data(), block_size, result.data(), 3001), -1);
    EXPECT_EQ(z_decompress_data(block.data(), block_size, result.data(), 2999), -1);
    // The missing byte belongs to the checksum, so this fails although the text itself is
    // complete.
    EXPECT_EQ(z_decompress_data(block.data(), block_size - 1, result.data(), 3000), -1);
    EXPECT_EQ(z_decompress_data(text.data(), 3000, result.data(), 3000), -1);
}
