// pjl_files.h: the PJL commands that store, delete and arrange files.
//
// A PJL path is a volume, "0:", and names with backslashes between them. Volumes are the partitions
// of the file-system interface in their order; errors become the device status. PJLhandler
// (pjl_parser.h) says what the functions with CMD are given.
#pragma once

#include <span>

struct PJLtoken;
struct STnode;

// Returns 0 when the data behind the line is to be stored, else the code of why it is to be thrown
// away.
int PJLfsdownloadCMD(STnode *node, int personality, std::span<PJLtoken> parameters);

// These return 0 after an error too.
int PJLfsdeleteCMD(STnode *node, int personality, std::span<PJLtoken> parameters);
int PJLfsmkdirCMD(STnode *node, int personality, std::span<PJLtoken> parameters);
int PJLfsinitCMD(STnode *node, int personality, std::span<PJLtoken> parameters);

// Takes the data that the last FSDOWNLOAD announced out of the input, and stores it or not.
void PJLFSDownload(STnode *node, bool storing);
