# embed_files(target name files...)
# Joins the files into one text of the program. A source of the target reaches it with
#     #include "embedded/<name>.h"    // constexpr std::string_view embedded::<name>
function(embed_files target name)
    set(folder ${CMAKE_BINARY_DIR}/generated/${target})
    add_custom_command(
        OUTPUT ${folder}/embedded/${name}.h
        COMMAND Python3::Interpreter ${CMAKE_SOURCE_DIR}/tools/embed.py ${folder}/embedded/${name}.h ${ARGN}
        WORKING_DIRECTORY ${CMAKE_SOURCE_DIR}
        DEPENDS ${CMAKE_SOURCE_DIR}/tools/embed.py ${ARGN}
        COMMENT "Embedding ${name}" VERBATIM)
    target_sources(${target} PRIVATE ${folder}/embedded/${name}.h)
    target_include_directories(${target} PRIVATE ${folder})
endfunction()

find_program(GLSLANG_VALIDATOR glslangValidator REQUIRED)
find_program(SPIRV_OPT spirv-opt REQUIRED)

# embed_shader(target name stage [UNOPTIMIZED] [DEFINE macros...] FILES files...)
# Joins the files into one shader and compiles it for Vulkan. `stage` is vert, geom, frag or comp. Its `#include`s
# start from src.
#     #include "embedded/<name>.h"    // constexpr u32 embedded::<name>[], in SPIR-V
function(embed_shader target name stage)
    cmake_parse_arguments(PARSE_ARGV 3 shader "UNOPTIMIZED" "" "DEFINE;FILES")
    list(TRANSFORM shader_DEFINE PREPEND -D)
    set(text ${CMAKE_BINARY_DIR}/generated/${target}/${name}.${stage})
    if(NOT shader_UNOPTIMIZED)
        set(optimize COMMAND ${SPIRV_OPT} -O --strip-debug ${text}.spv -o ${text}.spv)
    endif()
    add_custom_command(
        OUTPUT ${text}.spv
        COMMAND ${CMAKE_COMMAND} -E cat ${shader_FILES} > ${text}
        COMMAND ${GLSLANG_VALIDATOR} --quiet --target-env vulkan1.0 --glsl-version 450 ${shader_DEFINE}
                -I${CMAKE_SOURCE_DIR}/src --depfile ${text}.d -o ${text}.spv ${text}
        ${optimize}
        DEPENDS ${shader_FILES}
        DEPFILE ${text}.d
        COMMENT "Compiling ${name}" VERBATIM)
    embed_files(${target} ${name} ${text}.spv)
endfunction()
