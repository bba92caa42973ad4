// One entry of a callback table: calls the host's function, or returns the fallback if none is installed. Install
// callbacks before CDriver::Init and do not change them afterwards, as real-time threads call some of them without a
// lock.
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

// Declares the entry `name` and its setter for the host; a null function removes it. The arguments end with the
// signature and the fallback.
#define HOST_CALL(setter, name, signature, ...)                                 \
    static inline HostCall<signature> name { __VA_ARGS__ };                     \
    static void setter(HostCall<signature>::Function function)                  \
    {                                                                           \
        name.install(std::move(function));                                      \
    }
