#include "common/system/utils/utils.h"

#include "common/base/digest/base64.h"
#include "common/base/map/map.h"
#include "common/base/random/random.h"
#include "common/base/threads/threads.h"
#include "common/files/whole_files/files.h"
#include "common/system/pipes/file_to_pipe.h"
#include "kits/board/entropy.h"

void utils_init()
{
    utils_srand(board_random_word());
    map_init();
    base64_cmd_register();
    base64_file_cmd_register();
    threads_cmd_register();
    file_to_pipe_cmd_register();
}
