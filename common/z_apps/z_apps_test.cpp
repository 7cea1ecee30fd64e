#include <map>

#include <zlib.h>

#include "common/cmd/cmd.h"
#include "common/cmd/context.h"
#include "common/gloss/gloss.h"
#include "common/z_apps/tar_header.h"
#include "common/z_apps/z_decompress_archive.h"
#include "common/z_apps/z_decompress_data.h"
#include "testing/board_test.h"

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Pair;

namespace {

// --- the printer's files, until the file system exists: what is named here is a file, and a
// directory is there when it was made.

struct file {
    std::string data;
    std::uint32_t mode = 0;
    std::uint32_t modified = 0;
    bool is_directory = false;
};

struct {
    std::map<std::string, file> files;
    std::vector<std::pair<file *, std::size_t>> open;
    std::size_t room = 1000000;
    int error = 0;
} disk;

int fail(int error)
{
    disk.error = error;
    return -1;
}

bool has_parent(const std::string &path)
{
    std::size_t slash = path.find_last_not_of('/', path.rfind('/'));
    if (slash == std::string::npos)
        return true;
    auto parent = disk.files.find(path.substr(0, slash + 1));
    return parent != disk.files.end() && parent->second.is_directory;
}

}  // namespace

int gloss_open(const char *path, int flags)
{
    if (flags == gloss_read_only ? !disk.files.contains(path) : !has_parent(path))
        return fail(2);
    file &opened = disk.files[path];
    if (flags & gloss_truncate)
        opened = {};
    disk.open.emplace_back(&opened, 0);
    return static_cast<int>(disk.open.size()) - 1;
}

int gloss_close(int)
{
    return 0;
}

int gloss_read(int descriptor, void *buffer, std::uint32_t length)
{
    auto &[file, position] = disk.open.at(static_cast<std::size_t>(descriptor));
    std::size_t count = file->data.copy(static_cast<char *>(buffer), length, position);
    position += count;
    return static_cast<int>(count);
}

int gloss_write(int descriptor, const void *buffer, std::uint32_t length)
{
    std::string &data = disk.open.at(static_cast<std::size_t>(descriptor)).first->data;
    std::size_t count = std::min<std::size_t>(length, disk.room);
    disk.room -= count;
    data.append(static_cast<const char *>(buffer), count);
    return static_cast<int>(count);
}

int gloss_unlink(const char *path)
{
    return disk.files.erase(path) ? 0 : fail(2);
}

int gloss_mkdir(const char *path, std::uint32_t)
{
    if (disk.files.contains(path))
        return fail(17);
    if (!has_parent(path))
        return fail(2);
    disk.files[path].is_directory = true;
    return 0;
}

int gloss_chmod(const char *path, std::uint32_t mode)
{
    disk.files.at(path).mode = mode;
    return 0;
}

int gloss_utime(const char *path, std::uint32_t, std::uint32_t modified)
{
    disk.files.at(path).modified = modified;
    return 0;
}

int gloss_errno()
{
    return disk.error;
}

// --- archives

namespace {

std::string entry(const std::string &name, const std::string &data = "", char type = tar_file)
{
    tar_header header{};
    name.copy(header.name, sizeof(header.name));
    std::snprintf(header.mode, sizeof(header.mode), "%07o", type == tar_directory ? 0755 : 0640);
    std::snprintf(header.size, sizeof(header.size), "%011zo", data.size());
    std::snprintf(header.modified, sizeof(header.modified), "%011o", 86400 + 3661);
    header.type = type;
    std::string block{reinterpret_cast<char *>(&header), sizeof(header)};
    block += data;
    block.resize((block.size() + tar_block_size - 1) / tar_block_size * tar_block_size);
    return block;
}

std::string long_name(const std::string &name, char type = tar_long_name)
{
    return entry("././@LongLink", name + '\0', type);
}

std::string gzip(const std::string &data)
{
    z_stream stream{};
    deflateInit2(&stream, 9, Z_DEFLATED, 15 + 16, 9, Z_DEFAULT_STRATEGY);
    std::string packed(deflateBound(&stream, data.size()), '\0');
    stream.next_in = reinterpret_cast<Bytef *>(const_cast<char *>(data.data()));
    stream.avail_in = static_cast<uInt>(data.size());
    stream.next_out = reinterpret_cast<Bytef *>(packed.data());
    stream.avail_out = static_cast<uInt>(packed.size());
    deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    return packed;
}

void append(void *text, const char *piece, std::uint32_t length)
{
    static_cast<std::string *>(text)->append(piece, length);
}

}  // namespace

class Archive : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        cmd_init();
        zarch_cmd_register();
        shell = cmd_context_create("test");
        disk.files["/tmp"].is_directory = true;
    }

    std::string run(const std::string &line)
    {
        std::string text;
        cmd_context_exec(shell, line.c_str(), append, &text);
        return text.substr(0, text.size() - 4);
    }

    // Unpacks to /tmp and returns what was printed.
    std::string unpack(const std::string &archive)
    {
        disk.files["/a.tgz"].data = archive;
        std::string text = run("zarch decomp /a.tgz /tmp");
        disk.files.erase("/a.tgz");
        return text;
    }

    static std::vector<std::string> paths()
    {
        std::vector<std::string> paths;
        for (const auto &[path, file] : disk.files)
            paths.push_back(path);
        return paths;
    }

    cmd_context_t *shell = nullptr;
};

TEST_F(Archive, unpacks_files_with_their_directories_times_and_modes)
{
    std::string large(100000, 'x');
    EXPECT_EQ(unpack(gzip(entry("dir/", "", tar_directory) + entry("dir/a", "hello") +
                          entry("deep/er/b", large) + entry("empty"))),
              "Extracting /tmp/dir/a\nExtracting /tmp/deep/er/b\nExtracting /tmp/empty\n");
    EXPECT_EQ(disk.files["/tmp/dir/a"].data, "hello");
    EXPECT_EQ(disk.files["/tmp/dir/a"].mode, 0640u);
    EXPECT_EQ(disk.files["/tmp/dir/a"].modified, 90061u);
    EXPECT_EQ(disk.files["/tmp/deep/er/b"].data, large);
    EXPECT_TRUE(disk.files["/tmp/empty"].data.empty());
}

TEST_F(Archive, is_listed)
{
    disk.files["/data/a.tar"].data =
        entry("dir", "", tar_directory) + entry("dir/a", "hello") + entry("link", "", '2');
    EXPECT_EQ(run("zarch list /data/a.tar"),
              "    date      time     size                       file\n"
              " ---------- -------- --------- -------------------------------------\n"
              " 1970/01/02 01:01:01     <dir> dir\n"
              " 1970/01/02 01:01:01         5 dir/a\n"
              " 1970/01/02 01:01:01     <---> link\n");
}

TEST_F(Archive, is_unpacked_beside_itself)
{
    disk.files["/tmp/a.tgz"].data =
        gzip(entry("n", "1")) + gzip(entry("m", "2")) + std::string(99, 0);
    EXPECT_EQ(run("zarch decomp /tmp/a.tgz"), "Extracting /tmp//n\nExtracting /tmp//m\n");
}

TEST_F(Archive, holds_long_names)
{
    std::string name = std::string(60, 'd') + '/' + std::string(90, 'n');
    EXPECT_EQ(unpack(long_name("far/away", tar_long_link) + long_name(name) +
                     entry(name.substr(0, 100), "1")),
              "Extracting /tmp/" + name + "\n");
    EXPECT_EQ(unpack(long_name(name) + entry("other", "1")), "untgz: bad long name\n");
    EXPECT_EQ(unpack(entry(std::string(100, 'x'))),
              "Extracting /tmp/" + std::string(100, 'x') + "\n");
}

TEST_F(Archive, never_writes_outside_its_target)
{
    for (const char *name : {"../out", "a/../../out", "..\\out", "..", "a/.."}) {
        EXPECT_THAT(unpack(entry(name, "x")), HasSubstr("Couldn't create")) << name;
        EXPECT_THAT(unpack(entry(name, "", tar_directory)), HasSubstr("Couldn't create")) << name;
    }
    EXPECT_EQ(unpack(entry(std::string(90, 'x'), "y") + entry("/a..b")),
              "Extracting /tmp/" + std::string(90, 'x') + "\nExtracting /tmp//a..b\n");
    for (const std::string &path : paths())
        EXPECT_THAT(path, testing::StartsWith("/tmp"));
}

TEST_F(Archive, ends_where_it_is_damaged)
{
    std::string good = entry("good", "1");
    std::string bad_mode = entry("bad");
    bad_mode[100] = 'z';
    std::string bad_size = entry("bad");
    bad_size[124] = '-';
    std::string lies = entry("lies", "1");
    lies.replace(124, 11, "77777777777");
    std::string packed = gzip(good + entry("more", std::string(5000, 'x')));
    std::string flipped = packed;
    flipped[flipped.size() - 6] ^= 1;

    const std::pair<std::string, const char *> cases[] = {
        {good + bad_mode, "broken archive"},
        {good + bad_size, "broken archive"},
        {good + lies, "broken archive"},
        {good + "short", "broken archive"},
        {good + entry("x", std::string(200, 'p'), 'x'), "broken archive"},
        {good + entry("long", std::string(512, 'x'), tar_long_name), "broken archive"},
        {packed.substr(0, packed.size() - 9), "unexpected end of file"},
        {flipped, "incorrect data check"},
    };
    for (const auto &[archive, fault] : cases) {
        EXPECT_THAT(unpack(archive), testing::EndsWith(std::string{"untgz: "} + fault + "\n"));
        EXPECT_EQ(disk.files["/tmp/good"].mode, 0640u);
        disk.files.erase("/tmp/good");
    }
}

TEST_F(Archive, leaves_no_file_that_didnt_fit)
{
    disk.room = 700;
    EXPECT_EQ(unpack(entry("big", std::string(2000, 'x')) + entry("small", "1")),
              "Extracting /tmp/big\n"
              "untgz: Error writing 512 bytes to /tmp/big -- wrote 188 skipping\n"
              "Extracting /tmp/small\n"
              "untgz: Error writing 1 bytes to /tmp/small -- wrote 0 skipping\n");
    EXPECT_THAT(paths(), ElementsAre("/tmp"));
}

TEST_F(Archive, must_have_a_whole_path_and_the_right_ending)
{
    for (const char *path : {"/tmp/x.tgz", "/tmp/x.tar.gz", "/tmp/x.zip", "/tmp/a.tar.d/b.tar"})
        disk.files[path].data = entry("n");
    EXPECT_EQ(z_decompress_archive("/tmp/x.tgz", nullptr), 1);
    EXPECT_EQ(z_decompress_archive("/tmp/x.tar.gz", "/tmp"), 1);
    EXPECT_EQ(z_decompress_archive("/tmp/x.tgz", "tmp"), 0);
    EXPECT_EQ(z_decompress_archive("tmp/x.tgz", nullptr), 0);
    EXPECT_EQ(z_decompress_archive("/tmp/x.zip", nullptr), 0);
    EXPECT_EQ(z_decompress_archive("/tmp/a.tar.d/b.tar", nullptr), 0);
    EXPECT_EQ(z_decompress_archive("/tmp/none.tgz", nullptr), 0);
    EXPECT_EQ(z_list_archive("/tmp/none.tgz"), 0);
}

// --- blocks

class Inflating : public board_test {};

TEST_F(Inflating, needs_the_exact_size)
{
    const std::string text(3000, 't');
    std::string block(compressBound(text.size()), '\0');
    uLongf size = block.size();
    compress(reinterpret_cast<Bytef *>(block.data()), &size,
             reinterpret_cast<const Bytef *>(text.data()), text.size());
    auto block_size = static_cast<std::uint32_t>(size);

    std::string result(3001, '\0');
    EXPECT_EQ(z_decompress_data(block.data(), block_size, result.data(), 3000), 0);
    EXPECT_EQ(result.substr(0, 3000), text);
    EXPECT_EQ(z_decompress_data(block.data(), block_size + 5, result.data(), 3000), 0);
    EXPECT_EQ(z_decompress_data(block.data(), block_size, result.data(), 3001), -1);
    EXPECT_EQ(z_decompress_data(block.data(), block_size, result.data(), 2999), -1);
    EXPECT_EQ(z_decompress_data(block.data(), block_size - 1, result.data(), 3000), -1);
    EXPECT_EQ(z_decompress_data(text.data(), 3000, result.data(), 3000), -1);
}
