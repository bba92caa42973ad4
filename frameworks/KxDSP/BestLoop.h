// Runs a loop in the version that is fastest on this CPU. A loop is a struct with a static, always-inline run():
//
//     struct Mix {
//         [[gnu::always_inline]] static inline void run(Eight* to, const Eight* from, int count) { ... }
//     };
//     runBest<Mix>(to, from, count);
#pragma once

#if defined(__x86_64__)

// Determined at program start.
inline const bool kHasWideVectors = __builtin_cpu_supports("avx2") && __builtin_cpu_supports("fma");

template <typename Loop, typename... Arguments>
[[gnu::target("avx2,fma"), gnu::noinline]] auto runWide(Arguments... arguments)
{
    return Loop::run(arguments...);
}

template <typename Loop, typename... Arguments>
auto runBest(Arguments... arguments)
{
    return kHasWideVectors ? runWide<Loop>(arguments...) : Loop::run(arguments...);
}

#else

template <typename Loop, typename... Arguments>
auto runBest(Arguments... arguments)
{
    return Loop::run(arguments...);
}

#endif
