# What single floors need beyond their sources: system libraries, embedded files, flags of single files.
target_compile_definitions(morvek PRIVATE OPENS_NO_CONSOLE)
target_link_libraries(base PUBLIC ${CMAKE_DL_LIBS})
target_link_libraries(platform PRIVATE SDL3::SDL3-static)
# Packing the four flags into one store takes more instructions than storing each.
target_compile_options(cpu PRIVATE -fno-tree-slp-vectorize)
embed_files(recompiler builtin_hints ${CMAKE_SOURCE_DIR}/src/recompiler/discover/builtin_hints.txt)
embed_files(core enhancements ${CMAKE_SOURCE_DIR}/src/core/cheats/enhancements.txt)

set(glsl ${CMAKE_SOURCE_DIR}/src/gpu/shader/glsl)
foreach(piece head blocks placement)
    embed_files(gpu glsl_${piece} ${glsl}/${piece}.glsl)
endforeach()

# Both presenters draw with the same shaders: OpenGL compiles their text.
function(embed_presenter_shader name stage)
    list(TRANSFORM ARGN PREPEND ${CMAKE_SOURCE_DIR}/src/display/shaders/)
    embed_files(display ${name}_shader ${ARGN})
    embed_shader(display ${name}_spirv ${stage} FILES ${ARGN})
endfunction()
embed_presenter_shader(screen_vertex vert dialect.glsl screen.vert)
embed_presenter_shader(screen_fragment frag dialect.glsl filter.glsl screen.frag)
embed_presenter_shader(stereo_fragment frag dialect.glsl filter.glsl stereo.frag)
embed_presenter_shader(overlay_vertex vert dialect.glsl overlay.vert)
embed_presenter_shader(overlay_fragment frag dialect.glsl overlay.frag)

foreach(name transfer upright depth_to_color)
    embed_shader(display ${name}_spirv comp
                 FILES ${CMAKE_SOURCE_DIR}/src/display/hardware/batch/shaders/${name}.comp)
endforeach()

set(shaders ${CMAKE_SOURCE_DIR}/src/display/hardware/pipelines/shaders)
embed_shader(display pass_through_spirv vert FILES ${shaders}/pass_through.vert)
embed_shader(display align_quaternions_spirv geom FILES ${shaders}/align_quaternions.geom)
# Intel's driver makes a slower shader of it when it was optimised before.
set(interpreter_glsl ${glsl}/head.glsl ${shaders}/interpreter.vert)
embed_shader(display interpreter_spirv vert UNOPTIMIZED FILES ${interpreter_glsl})
set(fragment_glsl ${shaders}/fragment_state.glsl ${shaders}/textures.glsl ${shaders}/procedural.glsl
    ${shaders}/lighting.glsl ${shaders}/combiners.glsl ${shaders}/draw.frag)
embed_shader(display fragment_spirv frag FILES ${fragment_glsl})
embed_shader(display depth_writing_fragment_spirv frag DEFINE WRITES_DEPTH FILES ${fragment_glsl})

# The menus' type.
find_file(INTER_REGULAR Inter-Regular.otf PATHS /usr/share/fonts/opentype/inter NO_CMAKE_FIND_ROOT_PATH REQUIRED)
find_file(INTER_STRONG Inter-SemiBold.otf PATHS /usr/share/fonts/opentype/inter NO_CMAKE_FIND_ROOT_PATH REQUIRED)
find_file(MONOSPACE_FONT JetBrainsMono-Regular.ttf PATHS /usr/share/fonts/truetype/jetbrains-mono
          NO_CMAKE_FIND_ROOT_PATH REQUIRED)
embed_files(frontend regular_font ${INTER_REGULAR})
embed_files(frontend strong_font ${INTER_STRONG})
embed_files(frontend monospace_font ${MONOSPACE_FONT})

# Names the functions and lines in a crash report. It comes with g++ on Linux.
if(CMAKE_CXX_COMPILER_ID STREQUAL "GNU" AND NOT WIN32)
    target_link_libraries(base PRIVATE backtrace)
    target_compile_definitions(base PRIVATE MORVEK_HAS_LIBBACKTRACE)
endif()

# Sources named *_avx2.cpp and *_avx512.cpp are only called after the processor was asked.
function(build_for_instruction_set name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/*_${name}.cpp)
    if(WIN32)
        # g++ cannot align Windows' stack for wide vectors, yet spills them as if it had.
        list(APPEND ARGN -Wa,-muse-unaligned-vector-move)
    endif()
    set_source_files_properties(${sources} PROPERTIES COMPILE_OPTIONS "${ARGN}" SKIP_PRECOMPILE_HEADERS ON)
endfunction()
build_for_instruction_set(avx2 -mavx2 -mno-fma)
build_for_instruction_set(avx512 -mavx512f -mavx512dq -mavx512bw -mavx512vl)

# The C header that every build of a title gets: its frame, and the sections that the frame includes.
set(contract ${CMAKE_SOURCE_DIR}/src/recompiler/abi/recomp)
file(STRINGS ${contract}/recomp.h contract_sections REGEX "^#include \"")
list(TRANSFORM contract_sections REPLACE "#include \"(.*)\"" "${contract}/\\1")
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${contract}/recomp.h)
embed_files(recompiler recomp_frame ${contract}/recomp.h)
embed_files(recompiler recomp_sections ${contract_sections})

target_link_libraries(base PRIVATE image_codecs $<$<BOOL:${WIN32}>:ws2_32>)
target_link_libraries(gpu PRIVATE xbyak json)
target_link_libraries(display PUBLIC volk PRIVATE glslang_compiler)
target_link_libraries(core PRIVATE lz4 aac_decoder)
target_link_libraries(frontend PUBLIC imgui)
