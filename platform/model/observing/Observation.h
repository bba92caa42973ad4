// Token of a subscription to changed values, notifications or changed files. Destroying it ends the subscription. It
// may outlive the observed object.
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
