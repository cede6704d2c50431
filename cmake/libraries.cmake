# Other people's libraries, each as one target that works for Linux and for Windows.
find_package(Threads REQUIRED)
find_program(Python3_EXECUTABLE python3 HINTS /usr/bin)
find_package(Python3 REQUIRED COMPONENTS Interpreter)

# The cross compiler must not see /usr/include, so header-only packages are linked into a folder by name.
function(add_header_library name folder)
    find_file(${name}_HEADERS ${folder} PATHS /usr/local/include /usr/include
              NO_DEFAULT_PATH NO_CMAKE_FIND_ROOT_PATH REQUIRED)
    set(links ${CMAKE_BINARY_DIR}/include/third_party)
    file(MAKE_DIRECTORY ${links})
    file(CREATE_LINK ${${name}_HEADERS} ${links}/${folder} SYMBOLIC)
    add_library(${name} INTERFACE)
    target_include_directories(${name} SYSTEM INTERFACE ${links})
endfunction()

# build_debian_source(prefix-variable package suite options...)
# For a library without a binary package: it is built once for all clones, into the user's cache folder.
function(build_debian_source prefix package suite)
    set(cache $ENV{XDG_CACHE_HOME})
    if(NOT cache)
        set(cache $ENV{HOME}/.cache)
    endif()
    string(SHA1 variant "${suite} ${ARGN}")
    string(SUBSTRING ${variant} 0 8 variant)
    set(folder ${cache}/morvek-build/${package}-${CMAKE_SYSTEM_NAME}-${variant})
    execute_process(
        COMMAND ${CMAKE_SOURCE_DIR}/tools/build_debian_source.sh ${package} ${suite} ${folder} ${ARGN}
                -DCMAKE_TOOLCHAIN_FILE=${CMAKE_TOOLCHAIN_FILE}
        COMMAND_ERROR_IS_FATAL ANY)
    set(${prefix} ${folder} PARENT_SCOPE)
endfunction()

add_header_library(fmt fmt)
add_header_library(toml toml++)
add_header_library(doctest doctest)

set(ZLIB_USE_STATIC_LIBS ${WIN32})
find_package(ZLIB REQUIRED)
add_library(zlib INTERFACE)
target_link_libraries(zlib INTERFACE ZLIB::ZLIB)

add_library(system_fonts INTERFACE)
if(WIN32)
    build_debian_source(freetype freetype trixie -DFT_DISABLE_ZLIB=ON -DFT_DISABLE_BZIP2=ON -DFT_DISABLE_PNG=ON
                        -DFT_DISABLE_HARFBUZZ=ON -DFT_DISABLE_BROTLI=ON)
    target_include_directories(system_fonts SYSTEM INTERFACE ${freetype}/include/freetype2)
    target_link_libraries(system_fonts INTERFACE ${freetype}/lib/libfreetype.a)
else()
    find_package(Freetype REQUIRED)
    find_package(Fontconfig REQUIRED)
    target_link_libraries(system_fonts INTERFACE Freetype::Freetype Fontconfig::Fontconfig)
endif()

# Window systems and sound servers are loaded at run time, so the program starts wherever one of them is missing.
build_debian_source(sdl libsdl3 trixie -DSDL_SHARED=OFF -DSDL_STATIC=ON -DSDL_TEST_LIBRARY=OFF -DSDL_GPU=OFF
                    -DSDL_RENDER=OFF)
find_package(SDL3 REQUIRED CONFIG PATHS ${sdl} NO_DEFAULT_PATH NO_CMAKE_FIND_ROOT_PATH)
