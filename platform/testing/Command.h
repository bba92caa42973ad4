// Runs other programs to check results.
#pragma once

#include <cstdio>
#include <string>

// Returns the standard output of a shell command.
inline std::string outputOf(const std::string& command)
{
    std::string output;
    auto* pipe = popen(command.c_str(), "r");
    char block[4096];
    for (size_t count = 0; pipe && (count = std::fread(block, 1, sizeof block, pipe)) > 0;)
        output.append(block, count);
    if (pipe)
        pclose(pipe);
    return output;
}
