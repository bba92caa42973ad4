// The small files with which the system tells of itself, as in /proc. They say that they are empty.
#pragma once

#include <span>
#include <string_view>

// Reads as much of the file as `room` holds, and returns that part of it; empty if the file cannot be read. Does not
// allocate, so that it also works while another thread holds the allocator's lock. Not real-time safe.
std::string_view readSystemFile(const char* path, std::span<char> room);
