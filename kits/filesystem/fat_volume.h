// fat_volume.h: a volume on a drive, in the FAT format that other machines read too.
//
// fat_volume.cpp has the volume and its files, fat_directory.cpp the directories.
#pragma once

#include <map>

#include "kits/filesystem/fat_names.h"
#include "kits/filesystem/fat_table.h"
#include "kits/filesystem/volume.h"

class fat_volume;

// Where the record of an entry stands on the medium.
struct record_place {
    std::uint32_t sector = 0;
    std::uint32_t offset = 0;
    auto operator<=>(const record_place &) const = default;
};

struct fat_node : fskit_node {
    explicit fat_node(fat_volume &its_volume) : volume{its_volume} {}
    ~fat_node() override;

    fat_volume &volume;
    std::uint32_t first_cluster = 0;  // 0: no data
    bool is_fixed_root = false;       // has sectors of its own in place of clusters, and can't grow
    bool has_record = false;          // false for a root directory, and for what was removed
    record_place place;
    std::uint32_t first_record = 0, last_record = 0;  // with those of the long name

    // The cluster that was used last (0: none yet), and its number in the chain.
    std::uint32_t recent_cluster = 0, recent_number = 0;
};

// An entry as its directory describes it.
struct fat_entry {
    std::string name;
    std::uint32_t first_record, last_record;
    record_place place;
    std::uint8_t record[fat_record_size];
};

// Writes what the node knows into its record.
void fat_describe(const fat_node &node, std::uint8_t *record);

constexpr std::uint32_t fat_all_permissions = 0777;

class fat_volume : public fskit_volume {
public:
    explicit fat_volume(const fskit_drive &drive) : drive_{drive}, table_{drive_}, sector_{drive_}
    {
    }

    int format() override { return fat_format(drive_); }
    fskit_node_ref mount() override;
    fskit_volume_info statistics() override;
    int control(int code) override
    {
        return drive_.control ? drive_.control(drive_.user_data, code) : 0;
    }

    fskit_node_ref find(fskit_node &directory, std::string_view name) override;
    int create(fskit_node &directory, std::string_view name, bool is_directory, std::uint32_t mode,
               fskit_node_ref &created) override;
    int remove(fskit_node &directory, fskit_node &node) override;
    int move(fskit_node &from, fskit_node &node, fskit_node &to, std::string_view name) override;
    int next_entry(fskit_node &directory, std::uint32_t &position, std::string &name) override;

    int read(fskit_node &node, std::uint32_t position, void *buffer, std::uint32_t length) override;
    int write(fskit_node &node, std::uint32_t position, const void *data,
              std::uint32_t length) override;
    int set_length(fskit_node &node, std::uint32_t length) override;
    int save(fskit_node &node) override;

    void forget(fat_node &node);  // for the node's destructor

private:
    static fat_node &as_fat(fskit_node &node) { return static_cast<fat_node &>(node); }

    int cluster_at(fat_node &node, std::uint32_t number, bool extend);
    int allocate_zeros();
    int sector_at(fat_node &node, std::uint32_t position, std::uint32_t &sector, bool extend);
    int shorten(fat_node &node, std::uint32_t length);
    int write_some(fat_node &node, std::uint32_t position, const void *data, std::uint32_t length);

    int load_record(fat_node &directory, std::uint32_t number, std::uint8_t *&record,
                    record_place *place = nullptr);
    int next(fat_node &directory, std::uint32_t &number, fat_entry &entry);
    std::shared_ptr<fat_node> node_for(const fat_entry &entry);
    bool has_short_name(fat_node &directory, const std::uint8_t *short_name);
    bool choose_short_name(fat_node &directory, std::string_view name, std::uint8_t *short_name);
    int extend_directory(fat_node &directory);
    int find_room(fat_node &directory, std::uint32_t count, std::uint32_t &first);
    int enter(fat_node &directory, std::string_view name, std::uint8_t *record,
              const std::shared_ptr<fat_node> &node);
    int erase_records(fat_node &directory, std::uint32_t first, std::uint32_t last);
    int write_dot_entries(fat_node &directory, const fat_node &parent);

    fskit_drive drive_;
    fat_geometry geometry_;
    fat_table table_;
    fat_sector sector_;  // of a directory, or of a file that is read or written in part
    // All who open a file share one node.
    std::map<record_place, std::weak_ptr<fat_node>> nodes_;
};
