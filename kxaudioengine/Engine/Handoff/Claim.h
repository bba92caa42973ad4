// A try-lock for real-time threads: never waits; the second thread must skip its work.
//     const Claim claim(stream.isPlaying);
//     if (claim) ...
#pragma once

#include <atomic>

inline namespace kxaudioengine {

template <typename T>
class Claim {
public:
    explicit Claim(std::atomic<T>& word) : m_word(word), m_isMine(word.exchange(T(1)) == T(0)) {}
    ~Claim()
    {
        if (m_isMine)
            m_word = T(0);
    }
    Claim(const Claim&) = delete;
    Claim& operator=(const Claim&) = delete;
    explicit operator bool() const { return m_isMine; }

private:
    std::atomic<T>& m_word;
    const bool m_isMine;
};

}  // namespace kxaudioengine
