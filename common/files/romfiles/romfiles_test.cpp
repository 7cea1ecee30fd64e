/*
 * Builds ROM object tables in memory, enters them and reads the files back through the volume
 * "/data". The last test does the same with the product's own table.
 */
#include "common/files/romfiles/romfiles.h"

#include "common/files/ufs/files_fixture.h"
#include "testing/gzip.h"

class Romfiles : public files_test {
protected:
    static std::string record(const std::string &target, const std::string &data,
                              const char *option = "")
    {
        return "ROMOBJ: x\nOPTION: " + std::string{option} +
               "\nSOURCE: y\nLENGTH: " + std::to_string(data.size()) + "\nTARGET: " + target +
               "\n" + data;
    }
};

TEST_F(Romfiles, enters_each_record)
{
    // The table is static because the entries keep pointing into it. The data of the third record
    // looks like the start of a record, so only its length can tell where it ends.
    static const std::string table = record("a", "plain\n") +
                                     record("/dir/b", gzip("zip"), "gzip") +
                                     record("/dir/c", "ROMOBJ: ") + '\0';
    romfiles_add(table);
    EXPECT_EQ(read("/data/a"), "plain\n");
    EXPECT_EQ(read("/data/dir/b"), "zip");
    EXPECT_EQ(read("/data/dir/c"), "ROMOBJ: ");
}

TEST_F(Romfiles, ends_at_the_first_damaged_record)
{
    static std::string tables[] = {"ROMOBJ: x", record("b", "data"), record("b", "data"), "x"};
    tables[1].pop_back();  // the data is longer than the table
    // Keywords must match in case too, so this record fails after its OPTION line.
    tables[2].replace(tables[2].find("SOURCE"), 6, "source");
    int number = 0;
    for (std::string &damaged : tables) {
        // A new name in each round keeps an earlier round's file from passing for this one.
        std::string good = "good" + std::to_string(number++);
        damaged = record(good, "good") + damaged;
        romfiles_add(damaged);
        EXPECT_EQ(read("/data/" + good), "good");
        EXPECT_EQ(read("/data/b"), "ENOENT");
    }
}

TEST_F(Romfiles, has_the_files_of_the_product)
{
    romfiles_init();
    EXPECT_EQ(read("/data/readme.txt"), "Files that the printer carries\n");
    // The length is given because the string begins with a zero byte and would otherwise be empty.
    EXPECT_EQ(read("/data/fonts/default.ttf").substr(0, 4), std::string("\0\1\0\0", 4));
}
