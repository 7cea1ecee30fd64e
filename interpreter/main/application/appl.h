// appl.h: the node of an application personality, "BRIVAN".
//
// It runs the eleven hooks of its node type. Without them it copies its input to the host's
// application output.
#pragma once

int installAppl();  // 0, or 1 when memory is lacking
