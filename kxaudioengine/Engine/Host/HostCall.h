// One entry of a callback table: calls what the host installed, or answers the fallback when there is nothing.
// Installed before CDriver::Init and then left alone, as real-time threads call some entries without a lock.
#pragma once

#include <functional>
#include <type_traits>
#include <utility>

template <typename Signature>
class HostCall;

template <typename Result, typename... Arguments>
class HostCall<Result(Arguments...)> {
public:
    using Function = std::function<Result(Arguments...)>;

    HostCall() = default;
    explicit HostCall(Result fallback) : m_fallback(std::move(fallback)) {}

    void install(Function function) { m_function = std::move(function); }
    explicit operator bool() const { return bool(m_function); }
    Result operator()(Arguments... arguments) const
    {
        return m_function ? m_function(std::forward<Arguments>(arguments)...) : m_fallback;
    }

private:
    Function m_function;
    Result m_fallback {};
};

template <typename... Arguments>
class HostCall<void(Arguments...)> {
public:
    using Function = std::function<void(Arguments...)>;

    void install(Function function) { m_function = std::move(function); }
    explicit operator bool() const { return bool(m_function); }
    void operator()(Arguments... arguments) const
    {
        if (m_function)
            m_function(std::forward<Arguments>(arguments)...);
    }

private:
    Function m_function;
};

// Declares a table's entry `name` and the operation by which the host installs it; a null function takes it away. The
// signature stands in parentheses, the fallback behind it.
#define HOST_CALL(setter, name, signature, ...)                                 \
    static inline HostCall<signature> name { __VA_ARGS__ };                     \
    static void setter(HostCall<signature>::Function function)                  \
    {                                                                           \
        name.install(std::move(function));                                      \
    }
