# How every file of ours is compiled and linked.
option(MORVEK_SANITIZE "Build with the address and undefined-behaviour sanitizers" OFF)
# A newer compiler knows warnings that ours does not; they must not stop a stranger's build.
option(MORVEK_WERROR "Make warnings errors" $ENV{CI})

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_CXX_FLAGS_RELEASE "-O2 -g1 -DNDEBUG")
set(CMAKE_CXX_FLAGS_DEBUG "-Og -g1")
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)

# A guest's floats must give the same bits on every computer: no fused multiply-add.
add_compile_options(-ffp-contract=off -Wall -Wextra -Wno-missing-field-initializers)
# A number that may not fit where it is put is an error.
add_compile_options($<$<COMPILE_LANGUAGE:CXX>:-Werror=narrowing>)
# Sources are named from the project's folder on, so that one clone's cached results tell nothing untrue in another.
# gdb finds them when it is started there.
add_compile_options(-ffile-prefix-map=${CMAKE_SOURCE_DIR}=.)
if(MORVEK_WERROR)
    add_compile_options(-Werror)
endif()
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
    # g++ 12 raises these inside its own containers and strings, for code that is right.
    add_compile_options(-Wno-restrict -Wno-maybe-uninitialized -Wno-array-bounds -Wno-stringop-overflow
                        -Wno-stringop-overread)
endif()

if(MORVEK_SANITIZE)
    # Checking every pointer a second time doubles the build's time, and finds little that the first misses.
    set(sanitizers -fsanitize=address,undefined,float-cast-overflow -fno-sanitize-recover=all
                   -fno-sanitize=null,alignment,vptr,object-size,pointer-overflow)
    add_compile_options(${sanitizers} -fno-omit-frame-pointer -D_GLIBCXX_ASSERTIONS)
    add_link_options(${sanitizers})
endif()

if(WIN32)
    enable_language(RC)
    add_compile_definitions(WIN32_LEAN_AND_MEAN NOMINMAX _WIN32_WINNT=0x0A00)
    # Here g++ 12 can lose the wake-up of an atomic's wait(), on which it builds its latches, its semaphores and so
    # the end of a stop_callback. We use none of them but the last, which this puts on the thread library's semaphore.
    add_compile_definitions(_GLIBCXX_USE_POSIX_SEMAPHORE)
    # Translated code recurses on the host's stack.
    add_link_options(-static -Wl,--stack,16777216)
else()
    find_program(MOLD mold)
    if(MOLD)
        add_link_options(-fuse-ld=mold)
    endif()
endif()

find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_SOURCE_DIR}/tools/cached.sh)
    if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU")
        add_compile_options(-fpch-preprocess)
    endif()
endif()

# add_precompiled_headers(name [HEADERS more...] WITH libraries...)
# The standard headers that nearly every file needs, compiled once for all targets that name it in REUSE_FROM.
function(add_precompiled_headers name)
    cmake_parse_arguments(PARSE_ARGV 1 shared "" "" "HEADERS;WITH")
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/empty.cpp CONTENT "")
    add_library(${name} OBJECT ${CMAKE_BINARY_DIR}/empty.cpp)
    target_link_libraries(${name} PRIVATE ${shared_WITH} Threads::Threads)
    target_precompile_headers(${name} PRIVATE
        <algorithm> <array> <atomic> <chrono> <cmath> <deque> <filesystem> <functional> <map> <memory> <mutex>
        <optional> <set> <span> <string> <thread> <unordered_map> <variant> <vector> <fmt/format.h>
        ${shared_HEADERS})
    if(CCACHE)
        set_property(TARGET ${name} PROPERTY CXX_COMPILER_LAUNCHER
                     ${CMAKE_SOURCE_DIR}/tools/with_checksum.sh ${CMAKE_CXX_COMPILER_LAUNCHER})
    endif()
endfunction()
