// A violated precondition (see satisfied()) fails the current test, unless the test expects it:
//
//     const ExpectedRefusal refusal("index < count");
//     list.remove(99);
//
// During its lifetime, preconditions whose text contains the given one may be violated on any thread, any number of
// times. If none is violated, the test fails.
#pragma once

#include <gtest/gtest.h>

#include <mutex>
#include <string>
#include <string_view>
#include <vector>

class [[nodiscard]] ExpectedRefusal {
public:
    explicit ExpectedRefusal(std::string_view text) : m_text(text)
    {
        const std::lock_guard lock(s_mutex);
        s_expected.push_back(this);
    }
    ~ExpectedRefusal()
    {
        const std::lock_guard lock(s_mutex);
        std::erase(s_expected, this);
        EXPECT_TRUE(m_hasHappened) << "No precondition was refused whose text contains: " << m_text;
    }
    ExpectedRefusal(const ExpectedRefusal&) = delete;
    ExpectedRefusal& operator=(const ExpectedRefusal&) = delete;

    // The refusal handler, installed by main() of every test program.
    static void handleRefusal(std::string_view text)
    {
        const std::lock_guard lock(s_mutex);
        bool isExpected = false;
        for (const auto* expected : s_expected) {
            if (text.find(expected->m_text) != text.npos)
                isExpected = expected->m_hasHappened = true;
        }
        EXPECT_TRUE(isExpected) << "A precondition was refused (see ExpectedRefusal.h): " << text;
    }

private:
    static inline std::mutex s_mutex;
    static inline std::vector<const ExpectedRefusal*> s_expected;

    std::string m_text;
    mutable bool m_hasHappened = false;
};
