// Starts the programs that come with this one and lie beside its libraries, such as Scripthost. Thread-safe.
#pragma once

#include <spawn.h>
#include <unistd.h>

#include <string>

// Returns the id of the process. If the program cannot be started, logs that and returns 0. Destroys `files`.
pid_t startHelperProgram(
    const char* name, posix_spawn_file_actions_t& files, std::string argument = {}, char* const* environment = environ);
