// sheet_files.h: an output bin that is a folder, with one PNG file for each sheet.
//
// A host thread encodes the sheet into a hidden file while the core goes on. The file gets its
// name, sheet-000001.png and so on, at the moment when the sheet leaves the printer.
#pragma once

#include <cstdio>
#include <functional>
#include <string>
#include <thread>

#include "machine/engine/output_bin.h"

namespace machine {

// Writes a grey PNG of the sheet's depth and resolution. Returns 0, or an errno value.
int write_png(const sheet &printed, const std::string &file);
// The same, to an open file, which it closes. Null means that errno says why there is none.
int write_png(const sheet &printed, std::FILE *output);

class sheet_files : public output_bin {
public:
    // Numbers go on after the highest one in the folder, which is made when the first sheet comes.
    // `announce` is called with the path of each finished file.
    sheet_files(std::string folder, std::function<void(const std::string &)> announce);

    void prepare(std::shared_ptr<const sheet> next, std::function<void()> when_ready) override;
    bool take() override;

private:
    int publish(std::string &path);

    std::string folder_;
    std::string unfinished_;
    std::function<void(const std::string &)> announce_;
    unsigned long last_number_;
    int error_ = 0;  // the encoder's, valid once it has been joined
    std::jthread encoder_;
};

}  // namespace machine
