# Chooses the compiler, before project(): the newest clang from 16 on, which builds this code three times as fast as
# g++. Older ones cannot compile the ranges in use. Without such a clang, or with CXX set, the usual rules apply.

function(corvina_is_recent_clang result candidate)
    execute_process(COMMAND ${candidate} -dumpversion OUTPUT_VARIABLE version OUTPUT_STRIP_TRAILING_WHITESPACE)
    if(NOT version VERSION_GREATER_EQUAL 16)
        set(${result} FALSE PARENT_SCOPE)
    endif()
endfunction()

if(NOT CMAKE_CXX_COMPILER AND NOT DEFINED ENV{CXX})
    set(names clang++)
    foreach(version RANGE 24 16 -1)
        list(APPEND names clang++-${version})
    endforeach()
    find_program(CLANG NAMES ${names} VALIDATOR corvina_is_recent_clang)
    if(CLANG)
        set(CMAKE_CXX_COMPILER ${CLANG})
    endif()
endif()
