// What an observer holds while it wants to be told: of changed values, of notifications, of changed files. The
// observation ends with this object, which may outlive what is observed.
#pragma once

#include <functional>
#include <utility>

class [[nodiscard]] Observation {
public:
    Observation() = default;
    explicit Observation(std::function<void()> end) : m_end(std::move(end)) {}
    Observation(Observation&& other) noexcept : m_end(std::exchange(other.m_end, nullptr)) {}
    Observation& operator=(Observation&& other) noexcept
    {
        std::swap(m_end, other.m_end);
        other.end();
        return *this;
    }
    ~Observation() { end(); }

private:
    void end()
    {
        if (const auto last = std::exchange(m_end, nullptr))
            last();
    }

    std::function<void()> m_end;
};
