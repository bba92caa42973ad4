// File descriptors of the system. Not real-time safe.
#pragma once

#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <span>
#include <system_error>
#include <utility>

// The error of the system call that has just failed.
inline std::error_code lastError() { return {errno, std::generic_category()}; }

// Writes all of the data; one call of the system may write only a part of it.
[[nodiscard]] std::error_code writeAll(int descriptor, std::span<const uint8_t> data);

// Raises the program's limit for open files to the highest that the system allows. Call it before keeping many open.
void allowManyFiles();

// Owns a file descriptor and closes it when destroyed.
class Descriptor {
public:
    explicit Descriptor(int descriptor) : m_descriptor(descriptor) {}
    ~Descriptor() { close(); }
    Descriptor(Descriptor&& other) noexcept : m_descriptor(std::exchange(other.m_descriptor, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept
    {
        std::swap(m_descriptor, other.m_descriptor);  // the other one closes this one's file
        return *this;
    }

    int get() const { return m_descriptor; }
    bool isOpen() const { return m_descriptor >= 0; }
    bool close() { return !isOpen() || ::close(std::exchange(m_descriptor, -1)) == 0; }

private:
    int m_descriptor;
};
