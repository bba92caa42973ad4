/*
 * Starts a program from the folder of the library that contains this code, which dladdr() finds by
 * the address of a variable in it.
 */
#include "platform/base/HelperProgram.h"

#include <dlfcn.h>

#include <filesystem>

#include "platform/base/Log.h"

pid_t startHelperProgram(
    const char* name, posix_spawn_file_actions_t& files, std::string argument, char* const* environment)
{
    static constexpr char ofThisLibrary = 0;
    Dl_info library {};
    dladdr(&ofThisLibrary, &library);
    std::string path = std::filesystem::path(library.dli_fname ? library.dli_fname : "").parent_path() / name;
    // The list ends at the first null pointer, so an empty argument is not passed at all.
    char* arguments[] = {path.data(), argument.empty() ? nullptr : argument.data(), nullptr};
    pid_t process = 0;
    const int error = posix_spawn(&process, path.c_str(), &files, nullptr, arguments, environment);
    posix_spawn_file_actions_destroy(&files);
    if (error)
        logMessage("%s cannot be started (%d).", path.c_str(), error);
    return error ? 0 : process;
}
