/*
 * Keeps named pieces of PCL XL in a table of records and runs them on request. doBeginStream makes
 * an empty record, and doReadStream appends input to it by its index. doExecStream finds a record
 * by name, or makes one for a file on mass storage, and pushes its contents as a new frame for the
 * reader. Frames refer to records by index, so a record must not be freed or replaced while a
 * frame runs it.
 */
#include "interpreter/languages/pclxl/streams.h"

#include <algorithm>

#include "interpreter/fonts/files/font_files.h"
#include "interpreter/graphics/pattern/table.h"
#include "interpreter/languages/pclxl/attributes.h"
#include "interpreter/languages/pclxl/errors.h"
#include "interpreter/languages/pclxl/reader.h"

namespace {

struct XLStreamRecord {
    bool inUse() const { return nameType != XLdataType{}; }
    byte_span contents() const { return isFile ? file : data.bytes(); }

    // Resetting a record to {} clears this and so frees it.
    XLdataType nameType{};  // 0 in a free record
    XLbuffer name;
    XLbuffer data;
    bool isFile = false;  // the contents are those of a file, which are read in place
    byte_span file;
};

PDItable<XLStreamRecord, 8, 8> XLStreamList;
int defined_stream;  // the one that ReadStream appends to

// Type and bytes must both agree: a byte name and a 16-bit name with the same bytes are two
// streams.
int XLStreamFind(const XLAttribute &name)
{
    int index = XLStreamList.find([&](const XLStreamRecord &stream) {
        return stream.nameType == name.type && std::ranges::equal(stream.name.bytes(), name.bytes);
    });
    return index == PDI1_NO_ENTRY ? XL_NO_STREAM : index;
}

int XLStreamAdd(const XLAttribute &name)
{
    XLStreamRecord stream{.nameType = name.type};
    // The name is copied before a slot is taken, so a failed copy leaves no half-made record in
    // the table.
    int index = stream.name.append(name.bytes) ? XLStreamList.take() : PDI1_NO_ENTRY;
    if (!XLcheck(index != PDI1_NO_ENTRY, XLerror::InsufficientMemory))
        return XL_NO_STREAM;
    XLStreamList[index] = std::move(stream);
    return index;
}

// Looks on mass storage too.
int XLStreamLookup(const XLAttribute &name)
{
    int index = XLStreamFind(name);
    if (index != XL_NO_STREAM || name.type != XL_UBYTE_ARRAY)
        return index;
    PDIfile file = PDI1openXLMacroFile(as_text(name.bytes));
    if (!file)
        return XL_NO_STREAM;
    // The file gets a record of its own, so the next look-up finds it in the table and doesn't
    // open it again.
    index = XLStreamAdd(name);
    if (index != XL_NO_STREAM) {
        XLStreamList[index].isFile = true;
        XLStreamList[index].file = file.contents();
    }
    return index;
}

bool XLstreamIsRunning(int index)
{
    // Looks at the whole stack, since a stream may be waiting beneath those that it called.
    return std::ranges::count(XLframes(), index, &XLStreamFrame::stream) != 0;
}

}  // namespace

void doBeginStream()
{
    XLcheck(!XLisInStream(), XLerror::IllegalOperatorSequence);
    XLAttribute name = XLgetAttrName(XLattr::StreamName);
    if (XLfailed())
        return;
    // A new definition replaces the old one, even that of a file. No stream runs here, as checked
    // above, so no frame still reads the old contents.
    if (int old = XLStreamFind(name); old != XL_NO_STREAM)
        XLStreamList[old] = {};
    defined_stream = XLStreamAdd(name);
    if (defined_stream == XL_NO_STREAM)
        DBGwarn(DBGPCLXL, "doBeginStream(): Insufficient memory.\n");
}

void doReadStream()
{
    std::uint32_t length = XLgetAttrUint32(XLattr::StreamDataLength);
    if (XLexpectData(length) && !XLStreamList[defined_stream].data.appendInput(length) &&
        XLend.error == XLerror::InsufficientMemory)
        DBGwarn(DBGPCLXL, "doReadStream(): Insufficient memory.\n");
}

void doExecStream()
{
    XLAttribute name = XLgetAttrName(XLattr::StreamName);
    int index = XLfailed() ? XL_NO_STREAM : XLStreamLookup(name);
    XLcheck(index != XL_NO_STREAM, XLerror::StreamUndefined);
    // Streams can run others from class 2.1 on.
    XLcheck(!XLisInStream() || XLclassAtLeast(2, 1), XLerror::IllegalOperatorSequence);
    // A direct call to itself has its own error. The next check catches the roundabout way, such
    // as A running B, which runs A.
    XLcheck(XLtopFrame().stream != index, XLerror::StreamCallingItself);
    if (XLcheck(!XLstreamIsRunning(index), XLerror::StreamCurrentlyRunning))
        XLcheck(XLpushStream(index, XLStreamList[index].contents()), XLerror::StreamStackFull);
}

void doRemoveStream()
{
    XLAttribute name = XLgetAttrName(XLattr::StreamName);
    // The look-up includes mass storage, to tell a file, which can't be removed, from an unknown
    // name.
    int index = XLfailed() ? XL_NO_STREAM : XLStreamLookup(name);
    if (index == XL_NO_STREAM)
        XLreportError(XLerror::UndefinedStreamNotRemoved);
    else if (XLstreamIsRunning(index))
        XLreportError(XLerror::StreamAlreadyRunning);
    else if (XLStreamList[index].isFile)
        XLreportError(XLerror::MassStorageStreamNotRemoved);
    else
        XLStreamList[index] = {};
}

void XLStreamFreeAll()
{
    XLStreamList.destroy();
}
