#pragma once

#include <sys/types.h>

// The process of the frontmost window; -1 if there is none or no X server.
pid_t frontmostProcess();
