// fat_names.h: the records of a FAT directory, and the names in them.
//
// An entry has one record with a short name of 8 and 3 characters. Records with pieces of its long
// name stand before it, the last piece first.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "kits/filesystem/drive.h"

constexpr unsigned fat_record_size = 32;
constexpr std::uint32_t fat_records_per_sector = fskit_sector_size / fat_record_size;
constexpr unsigned fat_short_size = 11;
constexpr unsigned fat_piece_size = 13;  // characters of a long name in one record

// Where the fields of a record begin.
enum fat_record_field : unsigned {
    record_short_name = 0,
    record_attributes = 11,
    record_lower_case = 12,
    record_created_time = 14,
    record_created_date = 16,
    record_accessed_date = 18,
    record_cluster_high = 20,
    record_modified_time = 22,
    record_modified_date = 24,
    record_cluster_low = 26,
    record_file_size = 28,
};

enum fat_attribute : std::uint8_t {
    fat_read_only = 0x01,
    fat_label = 0x08,
    fat_directory = 0x10,
    fat_archive = 0x20,
    fat_piece_of_name = 0x0F,  // the whole byte, in the records of long names
};

constexpr std::uint8_t fat_end_of_records = 0x00;
constexpr std::uint8_t fat_removed_record = 0xE5;

// Puts a long name together from its records, in their order.
class fat_long_name {
public:
    void take(const std::uint8_t *record);
    void clear() { expected_ = none; }
    // The name in UTF-8. `record` is the entry's own one, which follows the pieces. An empty text
    // when they don't belong to it, or hold what no name may.
    std::string text_for(const std::uint8_t *record) const;

private:
    static constexpr unsigned complete = 0;
    static constexpr unsigned none = 0xFF;

    std::u16string text_;
    unsigned expected_ = none;  // the number of the next piece
    std::uint8_t checksum_ = 0;
};

// The record's short name as it is shown, such as "README.TXT".
std::string fat_short_text(const std::uint8_t *record);
// Upper and lower case letters of ASCII are the same.
bool fat_same_name(std::string_view a, std::string_view b);

// A name in UTF-8 as records have it, or an empty text when the volume can't hold it.
std::u16string fat_long_text(std::string_view name);
// Whether the name can stand in a record as it is, without a long one.
bool fat_is_short(std::string_view name);
// Makes a short name of 8 and 3 characters, filled up with blanks; each attempt gives another.
// Attempt 0 is the only one without a "~" tail.
void fat_make_short(std::string_view name, unsigned attempt, std::uint8_t *short_name);
// Fills a record with piece `number`, from 1 on.
void fat_fill_piece(const std::u16string &name, unsigned number, const std::uint8_t *short_name,
                    std::uint8_t *record);
// How many pieces a long name takes.
inline unsigned fat_pieces(const std::u16string &name)
{
    return static_cast<unsigned>((name.size() + fat_piece_size - 1) / fat_piece_size);
}
