// files_fixture.h: a board with the printer's volumes: "/data", which is empty, and "/tmp".
#pragma once

#include <string>

#include "common/files/datafs/datafs.h"
#include "common/files/ufs/ufs.h"
#include "kits/filesystem/filesystem.h"
#include "ports/filesystem/fs_init.h"
#include "testing/board_fixture.h"

class files_test : public board_test {
protected:
    void SetUp() override
    {
        board_test::SetUp();
        ufs_init();
        datafs_init();
        fskit_start_fat();
        fskit_start_ram();
        ASSERT_EQ(file_system_init_ram_storage("tmp"), 0);
    }

    // Returns 0, or why it can't be written.
    static int write(const std::string &path, const std::string &data)
    {
        int error = 0;
        int file = ufs_creat(&error, path.c_str(), 0777);
        if (file < 0)
            return error;
        if (ufs_write(&error, file, data.data(), static_cast<std::int64_t>(data.size())) !=
                static_cast<std::int64_t>(data.size()) &&
            error == 0)
            error = -1;  // only a part found room
        ufs_close(nullptr, file);
        return error;
    }

    // The file's data, or the name of the error.
    static std::string read(const std::string &path)
    {
        int error = 0;
        int file = ufs_open(&error, path.c_str(), UFS_READ_ONLY);
        if (file < 0)
            return ufs_strerror(nullptr, error, false);
        std::string data;
        char piece[1000];
        std::int64_t count;
        while ((count = ufs_read(&error, file, piece, sizeof(piece))) > 0)
            data.append(piece, static_cast<std::size_t>(count));
        ufs_close(nullptr, file);
        return count < 0 ? ufs_strerror(nullptr, error, false) : data;
    }

    // The names in a directory, with a blank after each.
    static std::string list(const char *path)
    {
        std::string names;
        ufs_node_t *directory = ufs_opendir(nullptr, path);
        while (const char *name = ufs_readdir(nullptr, directory))
            names += std::string{name} + ' ';
        ufs_closedir(nullptr, directory);
        return names;
    }
};
