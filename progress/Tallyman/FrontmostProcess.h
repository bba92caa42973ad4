#pragma once

#include <sys/types.h>

// The process whose window is in front, or -1 when none is or only an X server could say.
pid_t frontmostProcess();
