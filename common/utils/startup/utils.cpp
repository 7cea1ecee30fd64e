#include "common/utils/startup/utils.h"

#include "common/utils/digest/base64.h"
#include "common/utils/files/files.h"
#include "common/utils/internal_page_pipe/internal_page_pipe.h"
#include "common/utils/threads/threads.h"

void utils_init()
{
    base64_cmd_register();
    base64_file_cmd_register();
    threads_cmd_register();
    file_to_pipe_cmd_register();
    internal_page_pipe_init();
}
