# Other people's libraries, each as one target that works for Linux and for Windows.
find_package(Threads REQUIRED)
find_package(Python3 REQUIRED COMPONENTS Interpreter)

# The cross compiler must not see /usr/include, so header-only packages are linked into a folder by name.
function(add_header_library name folder)
    find_path(${name}_PARENT ${folder} PATHS /usr/include NO_CMAKE_FIND_ROOT_PATH REQUIRED)
    set(links ${CMAKE_BINARY_DIR}/include/third_party)
    file(MAKE_DIRECTORY ${links})
    file(CREATE_LINK ${${name}_PARENT}/${folder} ${links}/${folder} SYMBOLIC)
    add_library(${name} INTERFACE)
    target_include_directories(${name} SYSTEM INTERFACE ${links})
endfunction()

add_header_library(fmt fmt)
add_header_library(toml toml++)
add_header_library(doctest doctest)

set(ZLIB_USE_STATIC_LIBS ${WIN32})
find_package(ZLIB REQUIRED)
add_library(zlib INTERFACE)
target_link_libraries(zlib INTERFACE ZLIB::ZLIB)

add_library(system_fonts INTERFACE)
