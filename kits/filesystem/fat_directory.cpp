// fat_directory.cpp: finds, adds and removes the entries of directories.
#include <algorithm>
#include <cstring>

#include "kits/filesystem/fat_volume.h"
#include "kits/filesystem/little_endian.h"
#include "kits/filesystem/times.h"

namespace {

constexpr std::uint32_t most_records = 65536;  // of a directory
// The write bits of owner, group and others; a node counts as read-only when all three are clear.
constexpr std::uint32_t writable = 0222;

}  // namespace

// Brings the fields that can change up to date in a record. The name, the creation time and the
// other attributes stay as they are, so the caller has to fill those of a new record.
void fat_describe(const fat_node &node, std::uint8_t *record)
{
    record[record_attributes] &= static_cast<std::uint8_t>(~fat_read_only);
    if ((node.mode & writable) == 0)
        record[record_attributes] |= fat_read_only;
    put16(record + record_cluster_high, node.first_cluster >> 16);
    put16(record + record_cluster_low, node.first_cluster);
    put32(record + record_file_size, node.is_directory ? 0 : node.size);
    fat_time modified = fat_from_seconds(node.modified);
    put16(record + record_modified_time, modified.time);
    put16(record + record_modified_date, modified.date);
    put16(record + record_accessed_date, fat_from_seconds(node.accessed).date);
}

// --- directories

// Returns 1, or 0 behind the end of the directory's clusters.
int fat_volume::load_record(fat_node &directory, std::uint32_t number, std::uint8_t *&record,
                            record_place *place)
{
    // Also ends the walk through a damaged chain that runs in a circle.
    if (number >= most_records)
        return 0;
    std::uint32_t sector = number / fat_records_per_sector;
    // A fixed root lies in sectors of its own, outside the clusters, so it has no chain to follow.
    if (directory.is_fixed_root) {
        if (sector >= geometry_.root_sectors)
            return 0;
        sector += geometry_.root_start;
    } else {
        int cluster = cluster_at(directory, sector / geometry_.cluster_sectors, false);
        if (cluster <= 0)
            return cluster;
        // For example, with 16 records of 32 bytes to a sector and 4 sectors to a cluster, record
        // 100 is in sector 6 of the directory: sector 2 of its second cluster, at offset 128.
        sector = geometry_.sector_of(static_cast<std::uint32_t>(cluster)) +
                 sector % geometry_.cluster_sectors;
    }
    if (int error = sector_.load(sector); error < 0)
        return error;
    std::uint32_t offset = number % fat_records_per_sector * fat_record_size;
    // Points into the volume's one sector buffer, so it holds only until another sector is loaded
    // or cleared. Whoever changes the record must call sector_.store() before that.
    record = sector_.at(offset);
    if (place)
        *place = {sector, offset};
    return 1;
}

// Finds the next entry from record `number` on, and advances `number` past it. Returns 1, or 0 at
// the end of the directory.
int fat_volume::next(fat_node &directory, std::uint32_t &number, fat_entry &entry)
{
    // Collects the pieces of a long name, which stand before the record they belong to.
    fat_long_name long_name;
    // With pieces in records 5 and 6 and the short name in 7, the entry gets 5 as its first record
    // and 7 as its last, and `number` ends at 8.
    entry.first_record = number;
    for (;; ++number) {
        std::uint8_t *record;
        int result = load_record(directory, number, record, &entry.place);
        if (result <= 0)
            return result;
        if (record[0] == fat_end_of_records)
            return 0;
        std::uint8_t attributes = record[record_attributes];
        if (record[0] != fat_removed_record && attributes == fat_piece_of_name) {
            // The first record stays where it is, so that the entry's range takes in its pieces.
            long_name.take(record);
            continue;
        }
        // A volume label looks like an entry but names no file.
        bool is_entry = record[0] != fat_removed_record && !(attributes & fat_label);
        std::string short_name = fat_short_text(record);
        // The dot skips "." and "..", which only lead back to this directory and the one above.
        if (is_entry && !short_name.empty() && !short_name.starts_with('.')) {
            entry.name = long_name.text_for(record);
            if (entry.name.empty() || entry.name.size() > fskit_longest_name)
                entry.name = short_name;
            entry.last_record = number;
            ++number;
            std::memcpy(entry.record, record, fat_record_size);
            return 1;
        }
        // The pieces so far belonged to no entry. They must not lend their name to the next one,
        // nor be erased with it.
        long_name.clear();
        entry.first_record = number + 1;
    }
}

std::shared_ptr<fat_node> fat_volume::node_for(const fat_entry &entry)
{
    // While anybody holds the node of a record, everybody gets that same one, so its size and
    // clusters exist once. The map holds it weakly and doesn't keep it alive.
    std::weak_ptr<fat_node> &known = nodes_[entry.place];
    if (auto node = known.lock())
        return node;
    auto node = std::make_shared<fat_node>(*this);
    known = node;
    const std::uint8_t *record = entry.record;
    node->is_directory = record[record_attributes] & fat_directory;
    node->mode = record[record_attributes] & fat_read_only ? fat_all_permissions & ~writable
                                                           : fat_all_permissions;
    node->size = node->is_directory ? 0 : get32(record + record_file_size);
    node->size = std::min(node->size, static_cast<std::uint32_t>(fskit_largest_file));
    node->modified =
        fat_to_seconds({static_cast<std::uint16_t>(get16(record + record_modified_date)),
                        static_cast<std::uint16_t>(get16(record + record_modified_time))});
    // The record has no time for changes of the entry itself, and only a date for the last access.
    node->changed = node->modified;
    node->accessed =
        fat_to_seconds({static_cast<std::uint16_t>(get16(record + record_accessed_date)), 0});
    std::uint32_t cluster = get16(record + record_cluster_low);
    // Only volumes with 32-bit entries keep the upper half of the cluster number here.
    if (geometry_.entry_bits == 32)
        cluster |= get16(record + record_cluster_high) << 16;
    // A number outside the volume becomes 0, which stands for no clusters, so that a damaged
    // record can't lead out of the data area.
    node->first_cluster = geometry_.holds(cluster) ? cluster : 0;
    node->has_record = true;
    // The place is the key in `nodes_`; the first and last record are what remove() and move()
    // erase.
    node->place = entry.place;
    node->first_record = entry.first_record;
    node->last_record = entry.last_record;
    return node;
}

fskit_node_ref fat_volume::find(fskit_node &directory, std::string_view name)
{
    fat_entry entry;
    std::uint32_t number = 0;
    while (next(as_fat(directory), number, entry) > 0) {
        if (fat_same_name(entry.name, name))
            return node_for(entry);
    }
    return nullptr;
}

// The position is a record number, not a count of entries: begin with 0 and hand back what the
// last call left. The name is set only when the result is 1.
int fat_volume::next_entry(fskit_node &directory, std::uint32_t &position, std::string &name)
{
    fat_entry entry;
    int result = next(as_fat(directory), position, entry);
    if (result > 0)
        name = entry.name;
    return result;
}

// --- changes of directories

bool fat_volume::has_short_name(fat_node &directory, const std::uint8_t *short_name)
{
    std::uint8_t *record;
    for (std::uint32_t number = 0; load_record(directory, number, record) > 0; ++number) {
        if (record[0] == fat_end_of_records)
            return false;
        // A piece holds text of a long name where others have their short name, so it can't be
        // compared.
        if (record[record_attributes] != fat_piece_of_name &&
            std::memcmp(record, short_name, fat_short_size) == 0)
            return true;
    }
    return false;
}

// Returns whether the entry needs a long name beside the short one.
bool fat_volume::choose_short_name(fat_node &directory, std::string_view name,
                                   std::uint8_t *short_name)
{
    constexpr unsigned numbered_attempts = 5;
    // Attempt 0 is the name as it stands. If it isn't a valid short name, or is taken, attempts 1
    // to 4 use their own number as the tail, and later ones add theirs to a hash of the name.
    unsigned attempt = fat_is_short(name) ? 0 : 1;
    for (;; ++attempt) {
        // After a few sequential numbers, try scattered ones, so that many similar names stay fast.
        unsigned tail = attempt < numbered_attempts
                            ? attempt
                            : static_cast<unsigned>(std::hash<std::string_view>{}(name)) + attempt;
        fat_make_short(name, tail, short_name);
        if (!has_short_name(directory, short_name))
            return attempt > 0;
    }
}

// Takes a cluster and clears all its sectors. A zero first byte marks the end of the records, so a
// directory that gets this cluster sees no entries in old data. The buffer is overwritten, and
// records loaded earlier are no longer valid.
int fat_volume::allocate_zeros()
{
    int cluster = table_.allocate();
    if (cluster < 0)
        return cluster;
    std::uint32_t sector = geometry_.sector_of(static_cast<std::uint32_t>(cluster));
    for (std::uint32_t i = 0; i < geometry_.cluster_sectors; ++i) {
        sector_.clear(sector + i);
        if (int error = sector_.store(); error < 0)
            return error;
    }
    return cluster;
}

int fat_volume::extend_directory(fat_node &directory)
{
    // The fixed root has its size from the boot sector and can't grow.
    if (directory.is_fixed_root)
        return -fskit_no_space;
    int added = allocate_zeros();
    if (added < 0)
        return added;
    auto cluster = static_cast<std::uint32_t>(added);
    // A directory without clusters has no chain to append to: its first cluster goes into its own
    // entry.
    if (directory.first_cluster == 0) {
        directory.first_cluster = cluster;
        return save(directory);
    }
    // The search for room has just gone through the whole chain.
    return table_.append(directory.recent_cluster, cluster);
}

// Finds free records that follow each other, and makes room when there are none.
int fat_volume::find_room(fat_node &directory, std::uint32_t count, std::uint32_t &first)
{
    bool behind_end = false;  // where anything may stand that isn't zero
    std::uint32_t found = 0;
    for (std::uint32_t number = 0; found < count; ++number) {
        if (number == most_records)
            return -fskit_no_space;
        std::uint8_t *record = nullptr;
        int result = load_record(directory, number, record);
        // The clusters ended before enough free records were found. After growing, the record is
        // loaded again, since clearing the new cluster has used the buffer.
        if (result == 0) {
            result = extend_directory(directory);
            if (result == 0)
                result = load_record(directory, number, record);
        }
        if (result <= 0)
            return result < 0 ? result : -fskit_io_error;
        behind_end = behind_end || record[0] == fat_end_of_records;
        // Behind the end mark every record is free, whatever it holds; before it, only removed
        // ones are, and a used one starts the count anew.
        found = behind_end || record[0] == fat_removed_record ? found + 1 : 0;
        // The start of the current run: with 3 free records up to number 7, it is 5.
        first = number + 1 - found;
    }
    std::uint8_t *record = nullptr;
    if (!behind_end || load_record(directory, first + count, record) <= 0)
        return 0;
    // The new entry will cover the old end mark, so the record behind it becomes the end;
    // otherwise stale bytes there would turn into entries. When no record follows, the end of the
    // clusters does the same.
    record[0] = fat_end_of_records;
    return sector_.store();
}

// Gives the node a name in the directory. The caller has filled the record, except for its short
// name.
int fat_volume::enter(fat_node &directory, std::string_view name, std::uint8_t *record,
                      const std::shared_ptr<fat_node> &node)
{
    std::u16string long_name = fat_long_text(name);
    if (long_name.empty())
        return -fskit_invalid;
    // Also puts the short name into `record`, which must happen before the pieces are filled, as
    // they are made with it.
    unsigned pieces = choose_short_name(directory, name, record) ? fat_pieces(long_name) : 0;
    std::uint32_t first;
    if (int error = find_room(directory, pieces + 1, first); error < 0)
        return error;
    record_place place;
    // The pieces stand in reverse order, with the short name behind them: with two, the records
    // are piece 2, piece 1, short name.
    for (unsigned i = 0; i <= pieces; ++i) {
        std::uint8_t *target;
        if (int result = load_record(directory, first + i, target, &place); result <= 0)
            return -fskit_io_error;
        if (i < pieces)
            fat_fill_piece(long_name, pieces - i, record, target);
        else
            std::memcpy(target, record, fat_record_size);
        // Each record is stored at once, because the next one may need the buffer for another
        // sector.
        if (int error = sector_.store(); error < 0)
            return error;
    }
    node->has_record = true;
    // The last record loaded was the one with the short name, so this is its place, the same that
    // next() reports.
    node->place = place;
    node->first_record = first;
    node->last_record = first + pieces;
    // From now on node_for() finds this node instead of making a second one.
    nodes_[place] = node;
    return 0;
}

// Both ends are included. Only the first byte changes, which is enough for find_room() to use the
// record again.
int fat_volume::erase_records(fat_node &directory, std::uint32_t first, std::uint32_t last)
{
    for (std::uint32_t number = first; number <= last; ++number) {
        std::uint8_t *record;
        if (load_record(directory, number, record) <= 0)
            return -fskit_io_error;
        record[0] = fat_removed_record;
        if (int error = sector_.store(); error < 0)
            return error;
    }
    return 0;
}

// Writes the entries with which a directory begins: "." for itself, ".." for the one above it.
int fat_volume::write_dot_entries(fat_node &directory, const fat_node &parent)
{
    std::uint8_t *record;
    for (unsigned number = 0; number < 2; ++number) {
        if (load_record(directory, number, record) <= 0)
            return -fskit_io_error;
        std::memset(record, 0, fat_record_size);
        fat_describe(directory, record);
        // The name comes after the zeros, padded with spaces; fat_describe() doesn't touch it.
        std::memset(record, ' ', fat_short_size);
        bool is_parent = number == 1;
        std::memcpy(record, "..", is_parent ? 2 : 1);
        // Replaces the attributes, so that a read-only directory doesn't pass that on to its dot
        // entries.
        record[record_attributes] = fat_directory;
        if (is_parent) {
            // Here the root directory is always 0.
            std::uint32_t above = parent.has_record ? parent.first_cluster : 0;
            // Until here the record named the directory's own cluster, which is right only for
            // ".".
            put16(record + record_cluster_high, above >> 16);
            put16(record + record_cluster_low, above);
        }
    }
    // Both entries are in the directory's first sector, so one store writes them.
    return sector_.store();
}

int fat_volume::create(fskit_node &directory, std::string_view name, bool is_directory,
                       std::uint32_t, fskit_node_ref &created)
{
    auto node = std::make_shared<fat_node>(*this);
    node->is_directory = is_directory;
    node->mode = fat_all_permissions;
    node->accessed = node->modified = node->changed = fskit_now();
    // A directory gets its cluster and dot entries before its name, so that no entry leads to one
    // that isn't ready.
    if (is_directory) {
        int cluster = allocate_zeros();
        if (cluster < 0)
            return cluster;
        node->first_cluster = static_cast<std::uint32_t>(cluster);
        if (int error = write_dot_entries(*node, as_fat(directory)); error < 0)
            return error;
    }
    std::uint8_t record[fat_record_size] = {};
    record[record_attributes] = is_directory ? fat_directory : fat_archive;
    fat_time now = fat_from_seconds(node->changed);
    // The creation time is written only here; fat_describe() leaves it alone.
    put16(record + record_created_time, now.time);
    put16(record + record_created_date, now.date);
    fat_describe(*node, record);
    created = node;
    return enter(as_fat(directory), name, record, node);
}

int fat_volume::remove(fskit_node &directory, fskit_node &node)
{
    fat_node &removed = as_fat(node);
    // Only the records go: this frees none of the node's clusters.
    int error = erase_records(as_fat(directory), removed.first_record, removed.last_record);
    if (error < 0)
        return error;
    // The place may soon hold another entry, which must not be taken for this node.
    nodes_.erase(removed.place);
    removed.has_record = false;
    return 0;
}

int fat_volume::move(fskit_node &from, fskit_node &node, fskit_node &to, std::string_view name)
{
    fat_node &moved = as_fat(node);
    // Keeps the node alive, and is the shared pointer that enter() registers under the new place.
    auto held = nodes_[moved.place].lock();
    if (int error = sector_.load(moved.place.sector); error < 0)
        return error;
    std::uint8_t record[fat_record_size];
    // A copy, because enter() loads other sectors into the buffer.
    std::memcpy(record, sector_.at(moved.place.offset), fat_record_size);
    // These flags describe the letters of the old short name and would be wrong for the new one.
    record[record_lower_case] = 0;
    // Saved first, because enter() overwrites them with the new place.
    record_place old_place = moved.place;
    std::uint32_t first = moved.first_record;
    std::uint32_t last = moved.last_record;
    // The new entry is made before the old one is erased, so a failure in between leaves two names
    // rather than none.
    int error = enter(as_fat(to), name, record, held);
    if (error < 0)
        return error;
    nodes_.erase(old_place);
    error = erase_records(as_fat(from), first, last);
    // A moved directory has another one above it, so its ".." must be written anew.
    return error < 0 || !node.is_directory ? error : write_dot_entries(moved, as_fat(to));
}
