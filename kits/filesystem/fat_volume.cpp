/*
 * Turns positions in files into sectors of the drive and moves the data. read() and write_some()
 * ask sector_at(), which has cluster_at() follow the chain; whole sectors pass directly between
 * drive and caller, while parts go through the shared sector_. write() and shorten() call save()
 * to bring the directory record up to date. mount() must succeed before the rest, since it fills
 * in the geometry they all calculate with.
 */
#include "kits/filesystem/fat_volume.h"

#include <algorithm>
#include <cstring>

fat_node::~fat_node()
{
    // The volume must outlive its nodes, since the last reference to a node ends in this call.
    volume.forget(*this);
}

// --- the volume

fskit_node_ref fat_volume::mount()
{
    // The drive may have changed since sector_ was last filled, so the boot sector has to come
    // from the medium.
    sector_.forget();
    if (sector_.load(0) < 0 || !fat_read_geometry(sector_.at(0), drive_.sectors, geometry_))
        return nullptr;
    table_.attach(geometry_);
    auto root = std::make_shared<fat_node>(*this);
    root->is_directory = true;
    root->mode = fat_all_permissions;
    root->first_cluster = geometry_.root_cluster;
    root->is_fixed_root = geometry_.root_sectors != 0;
    return root;
}

fskit_volume_info fat_volume::statistics()
{
    // Counts the data area alone, without the boot sector, the tables or a fixed root directory.
    std::uint32_t sectors = geometry_.clusters * geometry_.cluster_sectors;
    std::uint32_t free = table_.free_clusters() * geometry_.cluster_sectors;
    return {fskit_fat, {fskit_sector_size, sectors, free, sectors - free}};
}

// --- clusters

// The cluster that holds part `number` of a file. Behind the end it is 0, or with `extend` a new
// one.
int fat_volume::cluster_at(fat_node &node, std::uint32_t number, bool extend)
{
    // An empty file owns no cluster. A first one is noted in the node here and reaches the medium
    // when the caller saves it.
    if (node.first_cluster == 0) {
        int cluster = extend ? table_.allocate() : 0;
        if (cluster <= 0)
            return cluster;
        node.first_cluster = static_cast<std::uint32_t>(cluster);
    }
    // Chains lead only forwards. After part 7, part 8 takes one step from the remembered cluster,
    // whereas part 3 starts over and takes three. The steps are counted, so a circular chain can't
    // hold the loop.
    if (node.recent_cluster == 0 || node.recent_number > number) {
        node.recent_cluster = node.first_cluster;
        node.recent_number = 0;
    }
    while (node.recent_number < number) {
        int cluster = table_.next(node.recent_cluster);
        if (cluster == 0 && extend) {
            // The new cluster is already marked as the end when it is linked, so the chain has an
            // end at each moment.
            cluster = table_.allocate();
            if (cluster > 0 &&
                table_.append(node.recent_cluster, static_cast<std::uint32_t>(cluster)) < 0)
                return -fskit_io_error;
        }
        if (cluster <= 0)
            return cluster;
        node.recent_cluster = static_cast<std::uint32_t>(cluster);
        ++node.recent_number;
    }
    return static_cast<int>(node.recent_cluster);
}

// Finds the sector of a file's position. Returns how many sectors follow each other from there on.
// A position behind the end is an error, unless `extend` adds clusters.
int fat_volume::sector_at(fat_node &node, std::uint32_t position, std::uint32_t &sector,
                          bool extend)
{
    int cluster = cluster_at(node, position / geometry_.cluster_bytes(), extend);
    // No cluster here means that the chain is shorter than the position asks for, as when a
    // damaged record claims too large a size.
    if (cluster <= 0)
        return cluster < 0 ? cluster : -fskit_io_error;
    std::uint32_t within = position % geometry_.cluster_bytes() / fskit_sector_size;
    sector = geometry_.sector_of(static_cast<std::uint32_t>(cluster)) + within;
    // With 4 sectors in a cluster and a position in the second, 3 can be moved in one go.
    return static_cast<int>(geometry_.cluster_sectors - within);
}

// --- files

int fat_volume::read(fskit_node &node, std::uint32_t position, void *buffer, std::uint32_t length)
{
    auto *to = static_cast<std::uint8_t *>(buffer);
    std::uint32_t done = 0;
    while (done < length) {
        std::uint32_t sector;
        // The node's size isn't consulted, so the caller has to limit the length to it.
        int following = sector_at(as_fat(node), position + done, sector, false);
        if (following < 0)
            return following;
        std::uint32_t offset = (position + done) % fskit_sector_size;
        std::uint32_t whole =
            std::min((length - done) / fskit_sector_size, static_cast<std::uint32_t>(following));
        // Going past sector_ is possible because its changes are stored at once, so the drive has
        // the current bytes.
        if (offset == 0 && whole > 0) {
            if (drive_.read(drive_.user_data, drive_.first_sector + sector, whole, to + done) != 0)
                return -fskit_io_error;
            done += whole * fskit_sector_size;
            continue;
        }
        if (int error = sector_.load(sector); error < 0)
            return error;
        std::uint32_t part = std::min(length - done, fskit_sector_size - offset);
        std::memcpy(to + done, sector_.at(offset), part);
        done += part;
    }
    return static_cast<int>(done);
}

// Writes no further than one sector, or several whole ones that follow each other.
int fat_volume::write_some(fat_node &node, std::uint32_t position, const void *data,
                           std::uint32_t length)
{
    std::uint32_t sector;
    int following = sector_at(node, position, sector, true);
    if (following < 0)
        return following;
    std::uint32_t offset = position % fskit_sector_size;
    std::uint32_t whole =
        std::min(length / fskit_sector_size, static_cast<std::uint32_t>(following));
    if (offset == 0 && whole > 0) {
        // The direct write may cover the sector held in memory, which would then be out of date.
        sector_.forget();
        int error = drive_.write(drive_.user_data, drive_.first_sector + sector, whole, data);
        return error ? -fskit_io_error : static_cast<int>(whole * fskit_sector_size);
    }
    std::uint32_t part = std::min(length, fskit_sector_size - offset);
    // The sector is loaded first so that the bytes around the written part survive.
    int error = sector_.load(sector);
    if (error < 0)
        return error;
    std::memcpy(sector_.at(offset), data, part);
    error = sector_.store();
    return error < 0 ? error : static_cast<int>(part);
}

int fat_volume::write(fskit_node &node, std::uint32_t position, const void *data,
                      std::uint32_t length)
{
    const auto *from = static_cast<const std::uint8_t *>(data);
    std::uint32_t done = 0;
    int written = 0;  // or an error
    while (done < length) {
        written = write_some(as_fat(node), position + done, from + done, length - done);
        if (written < 0)
            break;
        done += static_cast<std::uint32_t>(written);
    }
    node.size = std::max(node.size, position + done);
    int saved = save(node);
    // If some data was written and the record saved, the caller gets that count even when a later
    // part failed. An error is returned when nothing was written or saving failed.
    if (done == 0 || saved < 0)
        return written < 0 ? written : saved;
    return static_cast<int>(done);
}

int fat_volume::set_length(fskit_node &node, std::uint32_t length)
{
    if (length <= node.size)
        return shorten(as_fat(node), length);
    // Checked beforehand, so that a hopeless length fails at once instead of filling the volume
    // first. The extra cluster allows for room left in the file's last one.
    std::uint64_t room = std::uint64_t{table_.free_clusters()} * geometry_.cluster_bytes();
    if (length - node.size > room + geometry_.cluster_bytes())
        return -fskit_no_space;
    static constexpr std::uint8_t zeros[8 * fskit_sector_size] = {};
    // write() raises node.size by what it managed, so a partial write is simply continued, and a
    // failure that wrote nothing ends the loop.
    while (node.size < length) {
        std::uint32_t part = std::min<std::uint32_t>(sizeof(zeros), length - node.size);
        if (int error = write(node, node.size, zeros, part); error < 0)
            return error;
    }
    return 0;
}

// The directory entry is updated before the clusters are freed.
int fat_volume::shorten(fat_node &node, std::uint32_t length)
{
    std::uint32_t released = node.first_cluster;
    std::uint32_t last = 0;
    if (length > 0) {
        // The last byte kept decides: a length of exactly one cluster gives part 0, and the chain
        // is cut behind it. The call also leaves recent_cluster on a cluster that stays.
        int cluster = cluster_at(node, (length - 1) / geometry_.cluster_bytes(), false);
        if (cluster <= 0)
            return cluster < 0 ? cluster : -fskit_io_error;
        last = static_cast<std::uint32_t>(cluster);
        int following = table_.next(last);
        if (following < 0)
            return following;
        released = static_cast<std::uint32_t>(following);
    } else {
        node.first_cluster = 0;
        // Otherwise the next access would continue from a cluster that is about to be freed.
        node.recent_cluster = 0;
    }
    node.size = length;
    int error = save(node);
    // The chain is cut before the rest is released, so the part that stays never leads into free
    // clusters.
    if (error >= 0 && last != 0 && released != 0)
        error = table_.end_at(last);
    return error < 0 ? error : table_.release(released);
}

int fat_volume::save(fskit_node &node)
{
    fat_node &saved = as_fat(node);
    // The root and nodes whose entry was removed have nothing to update.
    if (!saved.has_record)
        return 0;
    // Other records share this sector, so it is loaded and only this one is rewritten.
    if (int error = sector_.load(saved.place.sector); error < 0)
        return error;
    fat_describe(saved, sector_.at(saved.place.offset));
    return sector_.store();
}

// Nobody uses the node any more. If its entry was removed, its data is freed. The root never had an
// entry, and keeps its data.
void fat_volume::forget(fat_node &node)
{
    // A node with a record just leaves nodes_, and its data stays. The root is told apart by its
    // first cluster; with a fixed root both numbers are 0, which also covers empty files that have
    // nothing to free.
    if (node.has_record)
        nodes_.erase(node.place);
    else if (node.first_cluster != geometry_.root_cluster)
        table_.release(node.first_cluster);
}

std::unique_ptr<fskit_volume> fskit_make_fat_volume(const fskit_drive &drive)
{
    // A drive lacking either function gets no volume, so the calls above needn't test for them.
    if (!drive.read || !drive.write)
        return nullptr;
    return std::make_unique<fat_volume>(drive);
}
