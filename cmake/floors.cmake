# One static library for each top-level folder of src.

add_precompiled_headers(common_headers WITH fmt)

function(glob_sources result folder)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${folder}/*.cpp)
    set(${result} ${sources} PARENT_SCOPE)
endfunction()

# add_floor(name [ON floors...] [WITH libraries...] [WITH_PRIVATE libraries...] [EXCEPT sub-folder])
# The floor's include path is a folder that holds nothing but a link to the floor, so an include of a floor
# that it does not stand on does not compile.
function(add_floor name)
    cmake_parse_arguments(PARSE_ARGV 1 floor "" "EXCEPT" "ON;WITH;WITH_PRIVATE")
    glob_sources(sources ${CMAKE_SOURCE_DIR}/src/${name})
    if(floor_EXCEPT)
        list(FILTER sources EXCLUDE REGEX "/src/${name}/${floor_EXCEPT}/")
    endif()

    set(door ${CMAKE_BINARY_DIR}/include/${name})
    file(MAKE_DIRECTORY ${door})
    file(RELATIVE_PATH way_back ${door} ${CMAKE_SOURCE_DIR}/src/${name})
    file(CREATE_LINK ${way_back} ${door}/${name} SYMBOLIC)

    add_library(${name} STATIC ${sources})
    target_include_directories(${name} PUBLIC ${door})
    target_link_libraries(${name} PUBLIC ${floor_ON} ${floor_WITH} Threads::Threads PRIVATE ${floor_WITH_PRIVATE})
    target_precompile_headers(${name} REUSE_FROM common_headers)
    set_property(GLOBAL APPEND PROPERTY all_floors ${name})
endfunction()

# add_program(name folder ON libraries...)
function(add_program name folder)
    cmake_parse_arguments(PARSE_ARGV 2 program "" "" "ON")
    get_filename_component(folder ${folder} ABSOLUTE)
    glob_sources(sources ${folder})
    add_executable(${name} ${sources} $<$<BOOL:${WIN32}>:${CMAKE_SOURCE_DIR}/cmake/program.rc>)
    target_link_libraries(${name} PRIVATE ${program_ON})
endfunction()
