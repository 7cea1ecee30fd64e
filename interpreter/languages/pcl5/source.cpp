/*
 * Serves bytes from the body of the innermost macro that plays, by advancing one shared position,
 * or else from the input window, copying them to the macro that is being defined. A playing macro
 * is asked first, so its bytes are never recorded.
 */
#include "interpreter/languages/pcl5/source.h"

#include <algorithm>

#include "interpreter/languages/pcl5/macro_store.h"

HPsourceState HPsource;

int HPReadMacroByte()
{
    if (HPsource.macroLevel) {
        bool ended = HPsource.position == HPsource.body.size();
        return ended ? HP_END_OF_MACRO : HPsource.body[HPsource.position++];
    }
    if (int event = pclFillWindow())
        return event;
    // Goes through HPTakeBytes() so that this byte is recorded too.
    return HPTakeBytes(1)[0];
}

void HPUnreadByte()
{
    if (HPsource.macroLevel) {
        --HPsource.position;
        return;
    }
    pclUngetChar();
    if (HPsource.macroDef)
        HPMacroDropLastByte();
}

byte_span HPTakeBytes(std::size_t count)
{
    if (HPsource.macroLevel) {
        byte_span rest = HPsource.body.subspan(HPsource.position);
        count = std::min(count, rest.size());
        HPsource.position += count;
        return rest.first(count);
    }
    if (pclFillWindow())
        return {};
    byte_span bytes = pclInputTake(count);
    if (HPsource.macroDef)
        HPMacroAppend(bytes);
    return bytes;
}
