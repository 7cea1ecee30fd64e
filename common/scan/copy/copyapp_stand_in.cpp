// copyapp_stand_in.cpp: answers as an idle copier does, until the copy application is there.
#include "common/scan/copy/copyapp.h"

copy_quality_t copyapp_get_copy_quality()
{
    return copy_quality_mixed;
}
