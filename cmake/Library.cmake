# A library is a folder. Its headers are included by their path from the top of the repository,
#     #include "platform/base/Bytes.h"
# and only targets that link the library find them: each library has its own include folder in the build tree, which
# contains only a link to the library's folder. So including a header of a library that is not linked does not compile.
#
# A folder can also be two libraries. The lower one consists of some of its subfolders, the upper one of all others:
#     corvina_library(corvina_concert FOLDERS Source/Engine Source/Mappings)
#     corvina_library(corvina_source LINKS corvina_concert)
# The include folder of the lower one links to its subfolders only, so they cannot include anything of the upper one.

# corvina_library(NAME [FOLDERS subfolders...] [LINKS public libraries...] [PRIVATE private libraries...] [QT]) Builds a
# shared library of every .cpp below the calling folder, except those in tests/, fuzz/ and tools/ and in folders that
# are libraries of their own. With FOLDERS it takes only those below these subfolders. QT runs Qt's meta-object
# compiler. Programs find the files of resources/ at run time. A folder named Offered contains code for other programs,
# which Corvina does not use: only tests build and link it.
function(corvina_library name)
    cmake_parse_arguments(ARG "QT" "" "FOLDERS;LINKS;PRIVATE" ${ARGN})
    corvina_sources(sources ${ARG_FOLDERS})
    if(sources)
        add_library(${name} SHARED ${sources})
        set(scope PUBLIC)
    else()
        add_library(${name} INTERFACE)
        set(scope INTERFACE)
    endif()
    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    set(include ${CMAKE_BINARY_DIR}/include/${name})
    corvina_include_folder(${include} ${ARG_FOLDERS})
    target_include_directories(${name} ${scope} ${include})
    target_link_libraries(${name} ${scope} ${ARG_LINKS})
    if(folder MATCHES "/Offered$")
        set_target_properties(${name} PROPERTIES EXCLUDE_FROM_ALL ON)
    elseif(sources AND NOT folder MATCHES "^platform/testing")
        corvina_run_path(${name} "$ORIGIN")
        install(TARGETS ${name} LIBRARY DESTINATION lib/corvina)
    endif()
    if(ARG_PRIVATE AND sources)
        target_link_libraries(${name} PRIVATE ${ARG_PRIVATE})
    endif()
    if(ARG_QT AND sources)
        corvina_automoc(${name})
    endif()
    corvina_system_headers(headers ${ARG_LINKS})
    set_target_properties(${name} PROPERTIES CORVINA_SYSTEM_HEADERS "${headers}")
    if(sources AND CORVINA_QUICK AND "qt" IN_LIST headers)
        corvina_precompile(${name} FLAGS -O0 HEADERS ${headers})
    elseif(sources)
        corvina_precompile(${name} HEADERS ${headers})
    endif()
    if(IS_DIRECTORY ${CMAKE_CURRENT_SOURCE_DIR}/resources AND NOT ARG_FOLDERS)
        corvina_resources(${name})
    endif()
endfunction()

# Tells a library or program where the libraries are that it needs, relative to itself ("$ORIGIN"). CMake would otherwise
# give the built files paths with an empty part, which is the folder where the program is started: that can be somebody
# else's.
function(corvina_run_path target path)
    set_target_properties(${target} PROPERTIES INSTALL_RPATH "${path}" BUILD_WITH_INSTALL_RPATH ON)
endfunction()

# For a program that a library starts: it stands beside the libraries, where that one finds it.
function(corvina_helper program)
    set_target_properties(${program} PROPERTIES RUNTIME_OUTPUT_DIRECTORY ${CMAKE_LIBRARY_OUTPUT_DIRECTORY})
    corvina_run_path(${program} "$ORIGIN")
    install(TARGETS ${program} DESTINATION lib/corvina)
endfunction()

# Makes the include folder of a library: links to the calling folder, or to the given subfolders of it.
function(corvina_include_folder include)
    file(REMOVE_RECURSE ${include})  # links to subfolders that belong to the library no more
    set(folders ${ARGN})
    if(NOT folders)
        set(folders .)
    endif()
    foreach(subfolder ${folders})
        cmake_path(ABSOLUTE_PATH subfolder NORMALIZE OUTPUT_VARIABLE source)
        string(REGEX REPLACE "/$" "" source ${source})
        file(RELATIVE_PATH path ${CMAKE_SOURCE_DIR} ${source})
        cmake_path(GET path PARENT_PATH parent)
        file(MAKE_DIRECTORY ${include}/${parent})
        file(CREATE_LINK ${source} ${include}/${path} SYMBOLIC)
    endforeach()
endfunction()

# Runs Qt's meta-object compiler for the target. Without this, it would miss files that were added after its last run.
function(corvina_automoc target)
    set_target_properties(${target} PROPERTIES AUTOMOC ON)
    get_target_property(sources ${target} SOURCES)
    string(SHA1 hash "${sources}")
    if(NOT hash STREQUAL "${${target}_SOURCES_HASH}")
        set(${target}_SOURCES_HASH ${hash} CACHE INTERNAL "")
        file(REMOVE ${CMAKE_CURRENT_BINARY_DIR}/${target}_autogen/timestamp)
    endif()
endfunction()

# The lists of precompiled headers for a target that links the given libraries: with Qt's when one of them has widgets,
# or with those of Qt that need none.
function(corvina_system_headers result)
    set(lists standard)
    foreach(library ${ARGN})
        get_target_property(headers ${library} CORVINA_SYSTEM_HEADERS)
        if(library STREQUAL "Qt6::Widgets" OR "qt" IN_LIST headers)
            set(lists standard qt)
            break()
        elseif(library STREQUAL "Qt6::Gui" OR "gui" IN_LIST headers)
            set(lists standard gui)
        endif()
    endforeach()
    set(${result} ${lists} PARENT_SCOPE)
endfunction()

# For folders with two libraries or test programs: removes files from the list that already belong to an earlier one.
# `kind` is SOURCES or TESTS, followed by the subfolders of the current one.
function(corvina_share files kind)
    get_property(taken DIRECTORY PROPERTY CORVINA_${kind}_OF_SUBFOLDERS)
    if(taken)
        list(REMOVE_ITEM ${files} ${taken})
    endif()
    if(ARGN)
        set_property(DIRECTORY APPEND PROPERTY CORVINA_${kind}_OF_SUBFOLDERS ${${files}})
    endif()
    set(${files} ${${files}} PARENT_SCOPE)
endfunction()

# Returns the .cpp and .h files of the calling folder's library, or of the library that consists of the given
# subfolders.
function(corvina_sources result)
    set(patterns *.cpp *.h)
    if(ARGN)
        set(patterns "")
        foreach(subfolder ${ARGN})
            list(APPEND patterns ${subfolder}/*.cpp ${subfolder}/*.h)
        endforeach()
    endif()
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${patterns})
    corvina_share(sources SOURCES ${ARGN})
    file(GLOB_RECURSE nested CONFIGURE_DEPENDS CMakeLists.txt)
    list(FILTER sources EXCLUDE REGEX "^${CMAKE_CURRENT_SOURCE_DIR}/(.*/)?(tests|fuzz|tools|resources)/")
    foreach(file ${nested})
        get_filename_component(inner ${file} DIRECTORY)
        if(NOT inner STREQUAL CMAKE_CURRENT_SOURCE_DIR)
            list(FILTER sources EXCLUDE REGEX "^${inner}/")
        endif()
    endforeach()
    list(FILTER sources EXCLUDE REGEX "/main\\.cpp$")
    set(compiled ${sources})
    list(FILTER compiled INCLUDE REGEX "\\.cpp$")
    if(NOT compiled)
        set(sources "")
    endif()
    set(${result} ${sources} PARENT_SCOPE)
endfunction()

# corvina_tests(LIBRARY [FOLDERS subfolders of tests/...] [LINKS further libraries...]
#     [NEEDS targets that the tests run or read...] [QT])
# Builds one test program from tests/**/*.cpp, or from the given subfolders of tests/, and registers each file as one
# test: kxfiles/tests/Reading.cpp is the test "kxfiles.Reading", corvina/tests/Engine/Ports.cpp is
# "corvina.Engine.Ports". A file without tests fails.
function(corvina_tests library)
    cmake_parse_arguments(ARG "QT" "" "FOLDERS;LINKS;NEEDS" ${ARGN})
    set(patterns *.cpp)
    if(ARG_FOLDERS)
        list(TRANSFORM ARG_FOLDERS APPEND /*.cpp OUTPUT_VARIABLE patterns)
    endif()
    list(TRANSFORM patterns PREPEND tests/)
    file(GLOB_RECURSE sources RELATIVE ${CMAKE_CURRENT_SOURCE_DIR}/tests CONFIGURE_DEPENDS ${patterns})
    corvina_share(sources TESTS ${ARG_FOLDERS})
    if(NOT CORVINA_TESTS OR NOT sources OR CORVINA_SANITIZE STREQUAL "fuzzer")
        return()
    endif()
    set(program ${library}_tests)
    list(TRANSFORM sources PREPEND tests/ OUTPUT_VARIABLE paths)
    # Each test program compiles main() itself, as that depends on whether the program links Qt.
    add_executable(${program} ${paths}
        ${CMAKE_SOURCE_DIR}/platform/testing/main.cpp ${CMAKE_SOURCE_DIR}/cmake/suppressions.cpp)
    if(ARG_NEEDS)
        add_dependencies(${program} ${ARG_NEEDS})
    endif()
    target_link_libraries(${program} PRIVATE ${library} platform_testing ${ARG_LINKS})
    if(ARG_QT)
        corvina_automoc(${program})
    endif()
    corvina_system_headers(headers ${library} ${ARG_LINKS})
    if("qt" IN_LIST headers)
        # Tests of the application spend their time in the libraries, and compile twice as fast unoptimised.
        target_link_libraries(${program} PRIVATE Qt6::Test)
        corvina_precompile(${program} FLAGS -O0 HEADERS ${headers} tests)
    else()
        corvina_precompile(${program} HEADERS ${headers} tests)
    endif()

    file(RELATIVE_PATH folder ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR})
    string(REPLACE "/" "." prefix ${folder})
    foreach(source ${sources})
        string(REGEX REPLACE "\\.cpp$" "" name ${source})
        string(REPLACE "/" "." name ${name})
        file(STRINGS tests/${source} plays LIMIT_COUNT 1 REGEX "JackServer|tests/Program/")
        set(timeout 600)  # for a busy machine
        if(plays OR CORVINA_SANITIZE)
            set(timeout 1200)
        endif()
        add_test(NAME ${prefix}.${name} COMMAND ${program} --file=tests/${source} --timeout=${timeout})
        # Keeps tests from using the desktop's own sound server.
        set_tests_properties(${prefix}.${name} PROPERTIES
            TIMEOUT ${timeout} ENVIRONMENT PIPEWIRE_REMOTE=none SKIP_RETURN_CODE 77)
        # Real-time audio needs CPU time without delay, so at most four such tests run at the same time.
        if(plays)
            set_tests_properties(${prefix}.${name} PROPERTIES RESOURCE_GROUPS sound:1)
        endif()
        # Tests of this file that report figures also run as a benchmark.
        corvina_reporting_tests(filter tests/${source})
        if(filter)
            add_test(NAME ${prefix}.${name}.Figures CONFIGURATIONS benchmark COMMAND ${program} --gtest_filter=${filter})
            set_tests_properties(${prefix}.${name}.Figures PROPERTIES
                LABELS benchmark TIMEOUT 900 ENVIRONMENT PIPEWIRE_REMOTE=none)
        endif()
    endforeach()
endfunction()

# Returns a GoogleTest filter for the tests in a file that report figures (see Benchmark.h); empty if there are none.
function(corvina_reporting_tests result file)
    file(READ ${file} text)
    string(REGEX MATCHALL "TEST[_A-Z]*\\([A-Za-z0-9_]+, [A-Za-z0-9_]+|report(Time|Figure)\\(" marks "${text}")
    set(filter "")
    foreach(mark ${marks})
        if(mark MATCHES "\\((.+), (.+)")
            set(test ${CMAKE_MATCH_1}.${CMAKE_MATCH_2})
        else()
            list(APPEND filter ${test})
        endif()
    endforeach()
    list(REMOVE_DUPLICATES filter)
    list(JOIN filter ":" filter)
    set(${result} "${filter}" PARENT_SCOPE)
endfunction()

# corvina_benchmark(NAME COMMAND...) Lets `./check --benchmarks` run a command, after building the targets that it
# contains. The command prints figures in the format of Benchmark.h, together with those of another tool for comparison:
# "Benchmark: Reading a file: 3.1 ms of 4.5; sox: 4.5".
function(corvina_benchmark name)
    set(command "")
    foreach(word ${ARGN})
        if(TARGET ${word})
            add_dependencies(benchmarks ${word})
            set(word $<TARGET_FILE:${word}>)
        endif()
        list(APPEND command ${word})
    endforeach()
    add_test(NAME ${name} CONFIGURATIONS benchmark COMMAND ${command})
    set_tests_properties(${name} PROPERTIES LABELS benchmark TIMEOUT 300 ENVIRONMENT PIPEWIRE_REMOTE=none)
endfunction()

# corvina_fuzzer(LIBRARY NAME [further libraries...]) Declares the fuzz target LIBRARY_fuzz_NAME, made of fuzz/NAME.cpp,
# which defines LLVMFuzzerTestOneInput(). The preset "fuzz" builds it with libFuzzer, and has CTest run it for a minute:
# corvina/fuzz/concerts.cpp is "corvina.fuzz.concerts". tools/fuzz-seeds collects its first inputs. The other presets
# only compile it with the tests, so that it stays up to date with the library.
function(corvina_fuzzer library name)
    if(NOT CORVINA_TESTS)
        return()
    endif()
    set(program ${library}_fuzz_${name})
    if(CORVINA_SANITIZE STREQUAL "fuzzer")
        add_executable(${program} fuzz/${name}.cpp ${CMAKE_SOURCE_DIR}/cmake/suppressions.cpp)
        target_link_options(${program} PRIVATE -fsanitize=fuzzer)
        file(RELATIVE_PATH test ${CMAKE_SOURCE_DIR} ${CMAKE_CURRENT_SOURCE_DIR}/fuzz/${name})
        string(REPLACE "/" "." test ${test})
        set(seeds ${CMAKE_BINARY_DIR}/seeds/${test})
        file(MAKE_DIRECTORY ${seeds})
        # This checks for leaks once, at the end. A check after each input can take most of the minute.
        add_test(NAME ${test} COMMAND ${program} -max_total_time=60 -detect_leaks=0 ${seeds})
        set_tests_properties(${test} PROPERTIES
            TIMEOUT 600 FIXTURES_REQUIRED seeds ENVIRONMENT "PIPEWIRE_REMOTE=none;TMPDIR=/dev/shm")
    else()
        add_library(${program} OBJECT fuzz/${name}.cpp)
    endif()
    target_link_libraries(${program} PRIVATE ${library} platform_testing ${ARGN})
    corvina_system_headers(headers ${library})
    corvina_precompile(${program} HEADERS ${headers})
endfunction()
