// jpg2pdf_cmd.cpp: the command "jpg2pdf".
#include <cstring>
#include <optional>
#include <sstream>
#include <string>
#include <strings.h>

#include "common/base/debug/dbg.h"
#include "common/base/shell/cmd.h"
#include "common/base/text/str.h"
#include "common/files/syscalls/gloss.h"
#include "common/files/syscalls/posix_files.h"
#include "common/files/ufs/ufs.h"
#include "common/imaging/pdf/pdf_file.h"

namespace {

using pdf_owner = mem_owner<pdf_id_t>;

// Returns the error code as well as printing, so that a handler can refuse in a single return
// statement.
template <typename... Values>
int refuse(const char *format, Values... values)
{
    cmd_printf(format, values...);
    return CMD_ERROR;
}

bool exists(const char *path)
{
    gloss_stat_t status;
    return gloss_stat(path, &status) == 0;
}

// False also for a path that doesn't exist, which is how "unwrap" comes to treat a new output name
// as a file to create.
bool is_directory(const char *path)
{
    gloss_stat_t status;
    return gloss_stat(path, &status) == 0 && (status.mode & UFS_DIRECTORY);
}

// Only the last extension counts, in either case: "a.JPG" passes, "a.jpg.txt" doesn't.
bool has_jpeg_extension(const char *name)
{
    const char *extension = std::strrchr(name, '.');
    return extension && (strcasecmp(extension, ".jpg") == 0 || strcasecmp(extension, ".jpeg") == 0);
}

// --- wrap

void jpg2pdf_cmd_add_one(const char *path, pdf_id_t *pdf)
{
    if (int error = jpg2pdf_wrap_add_image_file(path, pdf))
        cmd_printf("failed to wrap image to PDF (%s)(%s)", path, jpg2pdf_error_name(error));
    else
        cmd_printf("Added image to PDF: %s\n", path);
}

// Takes the entries with a JPEG extension and doesn't descend into subdirectories. A file that
// can't be added is reported, and the others still follow.
void jpg2pdf_cmd_add_dir(const std::string &path, pdf_id_t *pdf)
{
    ufs_node_t *directory = posix_opendir(path.c_str());
    if (!directory) {
        cmd_printf("couldn't open the directory (%s)", path.c_str());
        return;
    }
    while (const char *name = posix_readdir(directory)) {
        if (!has_jpeg_extension(name))
            continue;
        // The directory gives bare names, so the path is put in front for opening, while the
        // messages show the name alone.
        if (int error = jpg2pdf_wrap_add_image_file((path + "/" + name).c_str(), pdf))
            cmd_printf("Adding image to PDF failed: %s (%s)\n", name, jpg2pdf_error_name(error));
        else
            cmd_printf("Added image to PDF: %s\n", name);
    }
    posix_closedir(directory);
}

int jpg2pdf_cmd_wrap(int argc, char **argv)
{
    if (argc != 3)
        return CMD_USAGE_ERROR;
    const char *pdf_name = argv[1];
    // This must come before jpg2pdf_wrap_init(), which would replace the very file that is to be
    // read.
    if (std::strcmp(pdf_name, argv[2]) == 0)
        return refuse("wrap error: output file (%s) equals input file (%s)", pdf_name, argv[2]);
    int error = 0;
    pdf_id_t *pdf = jpg2pdf_wrap_init(pdf_name, &error);
    if (!pdf)
        return refuse("couldn't init the wraper handle for PDF file (%s)(%s)", pdf_name,
                      jpg2pdf_error_name(error));

    // "a.jpg,b.jpg,scans" gives three items, and files and directories may be mixed. An item that
    // fails is only reported: it doesn't stop the others or change the command's result.
    std::istringstream list{argv[2]};
    for (std::string item; std::getline(list, item, ',');) {
        if (!exists(item.c_str()))
            cmd_printf("input source file or directory (%s) does not exist\n", item.c_str());
        else if (is_directory(item.c_str()))
            jpg2pdf_cmd_add_dir(item, pdf);
        else
            jpg2pdf_cmd_add_one(item.c_str(), pdf);
    }
    // Asked for now, because closing frees the handle.
    const bool is_empty = jpg2pdf_wrap_get_page_count(pdf) == 0;
    error = jpg2pdf_wrap_close(pdf);
    // Neither a document without pages nor one that couldn't be completed is left behind.
    if (is_empty || error != 0)
        gloss_unlink(pdf_name);
    if (error != 0)
        return refuse("couldn't write the PDF file (%s)(%s)", pdf_name, jpg2pdf_error_name(error));
    // Having found no images is reported, but it doesn't count as an error of the command.
    if (is_empty)
        cmd_printf("No jpg images wrapped into pdf file ... Deleting pdf file (%s)\n", pdf_name);
    return CMD_OK;
}

// --- unwrap. Images are numbered from 1 here.

// Null after a failure, with the `complaint` printed. That is a format for the file's name and the
// error's.
pdf_owner open_pdf(const char *name, const char *complaint)
{
    int error = 0;
    pdf_owner pdf{jpg2pdf_unwrap_init(name, &error)};
    if (!pdf)
        cmd_printf(complaint, name, jpg2pdf_error_name(error));
    return pdf;
}

// Complains when there is none.
bool has_image(const pdf_owner &pdf, int number)
{
    // Number 0 passes, which jpg2pdf_cmd_extract_dir() relies on for extracting all. The upper
    // limit matters because the reader treats an index beyond the last as a programming error.
    const auto count = static_cast<int>(jpg2pdf_unwrap_get_image_count(pdf.get()));
    if (number > count)
        cmd_printf("invalid image number (%d): pdf only has (%d) images", number, count);
    return number <= count;
}

// The outcomes are kept apart from their messages, as the callers for a single file and for a
// directory word them differently.
enum class extraction { done, no_memory, not_read, not_opened, not_written };

// `number` counts from 1 and must already be checked, since the reader's index is one less and
// unsigned: 0 would wrap to a huge one. The image is read completely before the file is opened, so
// a failed read doesn't destroy a file that already has this name.
extraction extract(const pdf_owner &pdf, int number, const char *path)
{
    const std::uint32_t size = jpg2pdf_unwrap_get_image_size(number - 1, pdf.get());
    const mem_owner<void> image{mem_malloc(size)};
    if (!image)
        return extraction::no_memory;
    if (jpg2pdf_unwrap_get_image(number - 1, image.get(), pdf.get()) != size)
        return extraction::not_read;
    std::FILE *file = gloss_fopen(path, "w");
    if (!file)
        return extraction::not_opened;
    const bool is_written = std::fwrite(image.get(), 1, size, file) == size;
    // fclose() comes first in the condition, so that the file is closed even after a failed write.
    // Its result counts, too: buffered data may reach the file only now, and the error then shows
    // up here.
    if (std::fclose(file) == 0 && is_written)
        return extraction::done;
    // Part of an image would pass for a whole one, so it is removed.
    gloss_unlink(path);
    return extraction::not_written;
}

int jpg2pdf_cmd_extract_file(const char *pdf_name, const char *path, int number)
{
    // "All", which 0 means for a directory, makes no sense for a single output file.
    if (number < 1)
        return refuse("image number must be > 0");
    const pdf_owner pdf = open_pdf(pdf_name, "couldn't init unwraper handle for PDF file (%s)(%s)");
    if (!pdf || !has_image(pdf, number))
        return CMD_ERROR;
    switch (extract(pdf, number, path)) {
    case extraction::done:
        cmd_printf("extracted image (%d) to file %s\n", number, path);
        return CMD_OK;
    case extraction::no_memory:
        return refuse("couldn't allocate buffer for image file (%d)\n", number);
    case extraction::not_read:
        return refuse("image extraction failed: bytes read not equal to wrapped image size");
    case extraction::not_opened:
        return refuse("image extraction failed: could not open destination file (%s)", path);
    default:
        return refuse("image extraction failed: file write error");
    }
}

// Only the last part of a stored name counts, so that it can't lead out of the directory.
std::string file_name_for(const char *stored, int number)
{
    std::string name = stored ? stored : "";
    // "scans/a.jpg" becomes "a.jpg". Without a separator, npos + 1 wraps to 0 and nothing is
    // erased. The backslash counts as a separator as well.
    name.erase(0, name.find_last_of("/\\") + 1);
    // This catches an empty name as well as "." and "..", which name directories. Image 7 then
    // becomes "jpg00007.jpg".
    if (name.find_first_not_of('.') == name.npos) {
        char numbered[24];
        dbg_snprintf(numbered, sizeof numbered, "jpg%05d.jpg", number);
        return numbered;
    }
    // A name with another extension gets a second one, so "scan.1" becomes "scan.1.jpg". A name
    // without a dot stays as it is.
    return name.find('.') == name.npos || has_jpeg_extension(name.c_str()) ? name : name + ".jpg";
}

// Failures are only printed and not returned, so that one bad image doesn't keep the loop over all
// of them from going on.
void extract_into(const std::string &directory, const pdf_owner &pdf, int number)
{
    const std::string path =
        directory + "/" +
        file_name_for(jpg2pdf_unwrap_get_image_name(number - 1, pdf.get()), number);
    switch (extract(pdf, number, path.c_str())) {
    case extraction::done:
        cmd_printf("jpg image file (%d) saved as %s\n", number, path.c_str());
        break;
    case extraction::no_memory:
        cmd_printf("couldn't allocate buffer for image file (%d)\n", number);
        break;
    case extraction::not_read:
        break;
    case extraction::not_opened:
        cmd_printf("unwrap jpg image file (%d) failed: could not open file (%s)\n", number,
                   path.c_str());
        break;
    case extraction::not_written:
        cmd_printf("unwrap jpg image file (%d) failed: file write error\n", number);
    }
}

// Number 0 stands for all.
int jpg2pdf_cmd_extract_dir(const char *pdf_name, const char *directory, int number)
{
    const pdf_owner pdf =
        open_pdf(pdf_name, "couldn't init the unwraper handle for PDF file (%s)(%s)");
    if (!pdf)
        return CMD_ERROR;
    const auto count = static_cast<int>(jpg2pdf_unwrap_get_image_count(pdf.get()));
    // Asked before has_image(), which would let number 0 pass for an empty document.
    if (count == 0)
        return refuse("pdf file contains no jpg images");
    if (!has_image(pdf, number))
        return CMD_ERROR;
    // A given number takes just that image. Only 0 gets as far as the loop below.
    if (number != 0) {
        extract_into(directory, pdf, number);
        return CMD_OK;
    }
    cmd_printf("PDF file contains (%d) images\n", count);
    for (int each = 1; each <= count; ++each)
        extract_into(directory, pdf, each);
    return CMD_OK;
}

int jpg2pdf_cmd_unwrap(int argc, char **argv)
{
    if (argc < 3)
        return CMD_USAGE_ERROR;
    const char *pdf_name = argv[1], *output = argv[2];
    // Without the argument the number is 0. An argument that isn't a number gives an empty
    // optional, and so the usage text.
    const std::optional<int> number = argc > 3 ? str_to_number<int>(argv[3]) : 0;
    if (!number)
        return CMD_USAGE_ERROR;
    if (*number < 0)
        return refuse("image number (%d) must be > 0", *number);
    // Writing the image would otherwise overwrite the document that it comes from.
    if (std::strcmp(pdf_name, output) == 0)
        return refuse("unwrap error: input file (%s) equals output file (%s)", pdf_name, output);
    if (!exists(pdf_name))
        return refuse("input source (%s) does not exist", pdf_name);
    // A missing number means all images for a directory but the first one for a file. That is why
    // argc is looked at again: an explicit 0 goes on to jpg2pdf_cmd_extract_file() as it is, and
    // is refused there.
    return is_directory(output)
               ? jpg2pdf_cmd_extract_dir(pdf_name, output, *number)
               : jpg2pdf_cmd_extract_file(pdf_name, output, argc > 3 ? *number : 1);
}

int jpg2pdf_cmd_stats(int argc, char **argv)
{
    if (argc != 2)
        return CMD_USAGE_ERROR;
    const pdf_owner pdf = open_pdf(argv[1], "couldn't init stats handle for PDF file (%s)(%s)");
    if (!pdf)
        return CMD_ERROR;
    const std::uint32_t count = jpg2pdf_unwrap_get_image_count(pdf.get());
    // The second text has no place for the count, which printf-style formatting then ignores.
    cmd_printf(count > 0 ? "--- pdf file contains (%d) jpg image(s)\n"
                         : "--- pdf file contains no jpg images",
               count);
    // The reader's index starts at 0. The number printed is one higher, so that it can be given to
    // "unwrap" unchanged.
    for (std::uint32_t i = 0; i < count; ++i) {
        const char *name = jpg2pdf_unwrap_get_image_name(i, pdf.get());
        // An image without a name is listed under the one that "unwrap" would give it in a
        // directory. The temporary string lives until the call ends, so its c_str() stays valid
        // for the printing.
        cmd_printf("--- jpg image (%d) [ %s ] size (bytes) = %d\n", i + 1,
                   name ? name : file_name_for(nullptr, i + 1).c_str(),
                   jpg2pdf_unwrap_get_image_size(i, pdf.get()));
    }
    return CMD_OK;
}

// The first entry has no handler and only describes the group. The help texts repeat rules from
// the handlers, such as the numbered names and the first image as the default, so both have to
// change together.
constexpr cmd_definition commands[] = {
    {"jpg2pdf", "Wrap or unwrap jpg & pdf files", nullptr, nullptr, nullptr},
    {"jpg2pdf wrap", "Wrap jpg file(s) into a pdf file", "<pdf file> <indir|infile>",
     "Find all jpg files in the specified directory <indir> or specific jpg file(s) in comma "
     "delimited <infile> list and wrap them into a PDF file <pdf file>.",
     jpg2pdf_cmd_wrap},
    {"jpg2pdf unwrap", "UnWrap a PDF file that contains JPG's", "<pdf file> <outdir|outfile> [#]",
     "Find jpg files in the pdf input file <pdf file> and unwrap them into the specified output "
     "directory <outdir> or output file <outfile>.  If <outdir> is specified, image files are "
     "unwrapped to their original image names or, if image name is unspecified, jpg files are "
     "numbered sequentially as (jpg#####.jpg). If <outfile> is specified without the corresponding "
     "image number [#], the first image is extracted.  To extract a specific jpg image from a pdf "
     "file containing 1 or more jpg images, include the specific image number [#].  (Use "
     "\"jpg2pdf stats\" cmd to display number of images in pdf file.)",
     jpg2pdf_cmd_unwrap},
    {"jpg2pdf stats", "Get stats from a PDF file that contains JPG's", "<pdf file>",
     "Get the number of JPG images and the size of each image contained in the specified pdf input "
     "file",
     jpg2pdf_cmd_stats, cmd_harmless},
};

}  // namespace

// The table has static storage, so pointers into it stay valid after this call.
void jpg2pdf_cmd_init()
{
    cmd_register_all(commands);
}
