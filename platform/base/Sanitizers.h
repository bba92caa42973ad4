// Which sanitizers this build uses, for #if: each macro is 0 or 1, with GCC and Clang.
#pragma once

#if defined(__has_feature)
#define CORVINA_HAS_FEATURE(name) __has_feature(name)
#else
#define CORVINA_HAS_FEATURE(name) 0
#endif

#if defined(__SANITIZE_ADDRESS__) || CORVINA_HAS_FEATURE(address_sanitizer)
#define CORVINA_ADDRESS_SANITIZER 1
#else
#define CORVINA_ADDRESS_SANITIZER 0
#endif

#if defined(__SANITIZE_THREAD__) || CORVINA_HAS_FEATURE(thread_sanitizer)
#define CORVINA_THREAD_SANITIZER 1
#else
#define CORVINA_THREAD_SANITIZER 0
#endif
