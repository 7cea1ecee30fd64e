// ram_volume.cpp: a volume whose files are kept in RAM.
#include <algorithm>
#include <cstring>
#include <map>
#include <vector>

#include "kits/filesystem/times.h"
#include "kits/filesystem/volume.h"

namespace {

constexpr std::uint32_t sector_size = 512;
// Room for some 20 pages of a scan, in colour and at 600 dpi.
constexpr std::uint32_t volume_sectors = 64 * 1024 * 1024 / sector_size;

struct ram_node;

struct ram_entry {
    std::string name;
    std::shared_ptr<ram_node> node;
};

// A file keeps its bytes in `data`, a directory its children in `entries`. `size` and data.size()
// must agree, since both are used to count sectors.
struct ram_node : fskit_node {
    std::vector<char> data;
    // In the order of creation, by the position that a reader of the directory has after them.
    std::map<std::uint32_t, ram_entry> entries;
    std::uint32_t last_position = 0;
    std::uint32_t *used_sectors = nullptr;  // of the volume

    ~ram_node() override;
};

// An entry takes a sector by itself, so that empty files can't fill the memory either.
std::uint32_t sectors_for(std::size_t size)
{
    // An empty file counts as 1 sector, 512 bytes as 2 and 513 as 3.
    return 1 + static_cast<std::uint32_t>((size + sector_size - 1) / sector_size);
}

// Removal from a directory frees nothing by itself: the sectors come back here, with the last
// reference. The volume must still exist then, as used_sectors points into it.
ram_node::~ram_node()
{
    *used_sectors -= sectors_for(data.size());
}

class ram_volume : public fskit_volume {
public:
    // Makes an empty root; before that, mount() returns null. An earlier root is let go, and the
    // tree below it too.
    int format() override
    {
        root_ = make(true, 0777);
        return 0;
    }

    fskit_node_ref mount() override { return root_; }

    fskit_volume_info statistics() override
    {
        return {fskit_ram, {0, volume_sectors, volume_sectors - used_sectors_, sector_size}};
    }

    int control(int) override { return 0; }

    fskit_node_ref find(fskit_node &directory, std::string_view name) override
    {
        for (auto &[position, entry] : as_ram(directory).entries) {
            if (entry.name == name)
                return entry.node;
        }
        return nullptr;
    }

    int create(fskit_node &directory, std::string_view name, bool is_directory, std::uint32_t mode,
               fskit_node_ref &created) override
    {
        // A new entry takes one sector, so one free sector is enough. Whether the name is taken is
        // for the caller to find out.
        if (used_sectors_ >= volume_sectors)
            return -fskit_no_space;
        auto node = make(is_directory, mode);
        add(as_ram(directory), name, node);
        created = node;
        return 0;
    }

    int remove(fskit_node &directory, fskit_node &node) override
    {
        take(as_ram(directory), node);
        return 0;
    }

    int move(fskit_node &from, fskit_node &node, fskit_node &to, std::string_view name) override
    {
        // take() is evaluated before add() runs, so the entry gets a new position at the end, even
        // within one directory.
        add(as_ram(to), name, take(as_ram(from), node));
        return 0;
    }

    int next_entry(fskit_node &directory, std::uint32_t &position, std::string &name) override
    {
        // Positions begin at 1 and aren't reused, so 0 starts with the first entry. With 1 and 3
        // left, a position of 1 or 2 leads to 3.
        auto next = as_ram(directory).entries.upper_bound(position);
        if (next == as_ram(directory).entries.end())
            return 0;
        position = next->first;
        name = next->second.name;
        return 1;
    }

    int read(fskit_node &node, std::uint32_t position, void *buffer, std::uint32_t length) override
    {
        std::memcpy(buffer, as_ram(node).data.data() + position, length);
        return static_cast<int>(length);
    }

    int write(fskit_node &node, std::uint32_t position, const void *data,
              std::uint32_t length) override
    {
        // Room for the data: what the file has, and what is free.
        std::uint32_t whole_sectors = sectors_for(node.size) - 1 + volume_sectors - used_sectors_;
        // Takes what fits in place of refusing it all. A file of 700 bytes has 2 sectors of data;
        // with 3 free, 5 * 512 = 2560 bytes fit, so from position 700 at most 1860 are written.
        length = std::min(length, whole_sectors * sector_size - position);
        if (length == 0)
            return -fskit_no_space;
        // Can't run out of space, as `length` was cut to the room there is.
        if (position + length > node.size)
            set_length(node, position + length);
        std::memcpy(as_ram(node).data.data() + position, data, length);
        return static_cast<int>(length);
    }

    int set_length(fskit_node &node, std::uint32_t length) override
    {
        std::uint32_t before = sectors_for(node.size);
        std::uint32_t after = sectors_for(length);
        if (after > before && after - before > volume_sectors - used_sectors_)
            return -fskit_no_space;
        as_ram(node).data.resize(length);
        node.size = length;
        // Unsigned arithmetic wraps, so a file that shrinks from 3 sectors to 2 lowers the count
        // by 1.
        used_sectors_ += after - before;
        return 0;
    }

    int save(fskit_node &) override { return 0; }

private:
    static ram_node &as_ram(fskit_node &node) { return static_cast<ram_node &>(node); }

    std::shared_ptr<ram_node> make(bool is_directory, std::uint32_t mode)
    {
        auto node = std::make_shared<ram_node>();
        node->is_directory = is_directory;
        node->mode = mode;
        node->accessed = node->modified = node->changed = fskit_now();
        node->used_sectors = &used_sectors_;
        used_sectors_ += sectors_for(0);
        return node;
    }

    static void add(ram_node &directory, std::string_view name, std::shared_ptr<ram_node> node)
    {
        directory.entries[++directory.last_position] = {std::string{name}, std::move(node)};
    }

    static std::shared_ptr<ram_node> take(ram_node &directory, fskit_node &node)
    {
        auto entry = std::ranges::find_if(directory.entries, [&](auto &candidate) {
            return candidate.second.node.get() == &node;
        });
        // This reference keeps the node alive when its entry is erased. The caller must pass a
        // node that is in this directory.
        auto taken = entry->second.node;
        directory.entries.erase(entry);
        return taken;
    }

    std::uint32_t used_sectors_ = 0;  // counts what was removed and is still open
    // Declared after used_sectors_ and so destroyed before it, since the destructors of the nodes
    // still write to that count.
    std::shared_ptr<ram_node> root_;
};

}  // namespace

std::unique_ptr<fskit_volume> fskit_make_ram_volume()
{
    return std::make_unique<ram_volume>();
}
