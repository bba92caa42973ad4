# What applies to every target: language, warnings, sanitizers, and a fast build.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)

if(NOT CMAKE_BUILD_TYPE)
    set(CMAKE_BUILD_TYPE RelWithDebInfo)
endif()
set(CMAKE_CXX_FLAGS_RELWITHDEBINFO "-O2 -g1")

# Programs are compiled like libraries, so that both can use the same precompiled headers.
add_compile_options(-fPIC -fvisibility-inlines-hidden -fno-semantic-interposition -fno-math-errno)
add_compile_options(-Wall -Wextra)
if(CMAKE_CXX_COMPILER_ID STREQUAL "Clang")
    # Only with the compiler that we test with: new warnings of other compilers must not break a user's build.
    add_compile_options(-Werror)
    # Disables automatic fused multiply-add, so that sound and geometry are the same with both compilers.
    add_compile_options(-ffp-contract=off)
    # typeid(*pointer) of a smart pointer is meant to be evaluated.
    add_compile_options(-Wno-potentially-evaluated-expression)
else()
    add_compile_options(-Wshadow=local)
    # Otherwise plug-ins would share static variables of inline functions with the program: see PlugInLibrary.h.
    add_compile_options(-fno-gnu-unique)
endif()

# A library calls its own functions directly, and a change inside it does not link its users again.
string(APPEND CMAKE_SHARED_LINKER_FLAGS " -Wl,-Bsymbolic-functions")
set(CMAKE_LINK_DEPENDS_NO_SHARED ON)

# Programs only load libraries whose functions they call.
add_link_options(-Wl,--as-needed)
set(CMAKE_LIBRARY_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/lib)

option(CORVINA_QUICK "Leave the libraries with widgets unoptimised, which compiles a quarter faster" OFF)

# The presets asan, tsan and fuzz set it. Code asks platform/base/Sanitizers.h.
set(CORVINA_SANITIZE "" CACHE STRING "Sanitizer to build with: address, thread or fuzzer")
if(CORVINA_SANITIZE MATCHES "address|fuzzer")
    add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
    add_link_options(-fsanitize=address,undefined)
    if(CORVINA_SANITIZE STREQUAL "fuzzer")
        add_compile_options(-fsanitize=fuzzer-no-link)
        add_link_options(-fsanitize=fuzzer-no-link)
    elseif(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
        # The sanitizer's own code makes g++ see uninitialised values in the standard library.
        add_compile_options(-Wno-maybe-uninitialized)
    endif()
elseif(CORVINA_SANITIZE STREQUAL "thread")
    add_compile_options(-fsanitize=thread -fno-omit-frame-pointer)
    add_link_options(-fsanitize=thread)
    if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
        # The thread sanitizer cannot see stand-alone fences, and g++ says so.
        add_compile_options(-Wno-tsan)
    endif()
else()
    # A library must link everything that it uses. Not with sanitizers, as only the program links their runtime.
    string(APPEND CMAKE_SHARED_LINKER_FLAGS " -Wl,--no-undefined")
endif()

# ccache keeps objects of every checkout on this machine: paths are taken relative to the source tree.
find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_DEPEND=1
        CCACHE_PCH_EXTSUM=1 CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE})
endif()
find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()

option(CORVINA_TESTS "Build the tests" ON)
if(CORVINA_TESTS)
    find_package(GTest REQUIRED)
endif()
find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
find_package(Qt6 REQUIRED COMPONENTS Core Gui Network Widgets OpenGL OpenGLWidgets Test)
if(TARGET Qt6::Test)
    # Omits definitions that contain this checkout's paths: tests do not need them, and ccache could not share the
    # objects.
    set_property(TARGET Qt6::Test PROPERTY INTERFACE_COMPILE_DEFINITIONS QT_TESTLIB_LIB)
endif()
