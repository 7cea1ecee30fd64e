#include "testing/board_test.h"
