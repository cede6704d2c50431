# Other people's libraries, each as one target that works for Linux and for Windows.
include(cmake/library_sources.cmake)

find_package(Threads REQUIRED)
find_program(Python3_EXECUTABLE python3 HINTS /usr/bin)
find_package(Python3 REQUIRED COMPONENTS Interpreter)

# Window systems and sound servers are loaded at run time, so the program starts wherever one of them is missing.
want_debian_source(sdl libsdl3 trixie cmake -DSDL_SHARED=OFF -DSDL_STATIC=ON -DSDL_TEST_LIBRARY=OFF -DSDL_GPU=OFF
                   -DSDL_RENDER=OFF)

want_debian_source(fmt fmtlib bookworm copy)

# Fonts that load glyphs and sizes on demand came with 1.92.
want_debian_source(imgui imgui=1.92.2b+ds-1 forky copy)

# The AAC decoder alone is 2 MB under the LGPL; the binary package is under the GPL and needs 95 other libraries.
set(ffmpeg_options --disable-everything --disable-autodetect --disable-programs --disable-doc --disable-debug
    --disable-avformat --disable-avfilter --disable-avdevice --disable-swscale --disable-swresample
    --disable-network --disable-x86asm --disable-pthreads --enable-decoder=aac)
if(WIN32)
    list(APPEND ffmpeg_options --target-os=mingw32 --arch=x86_64 --cross-prefix=x86_64-w64-mingw32-
         --cc=x86_64-w64-mingw32-gcc-posix)
endif()
want_debian_source(ffmpeg ffmpeg trixie configure ${ffmpeg_options})

# Linux has binary packages of these.
if(WIN32)
    want_debian_source(freetype freetype trixie cmake -DFT_DISABLE_ZLIB=ON -DFT_DISABLE_BZIP2=ON -DFT_DISABLE_PNG=ON
                       -DFT_DISABLE_HARFBUZZ=ON -DFT_DISABLE_BROTLI=ON)
    # Its default limits are built only together with its programs.
    want_debian_source(glslang glslang bookworm cmake -DENABLE_OPT=OFF -DENABLE_HLSL=OFF -DENABLE_SPVREMAPPER=OFF
                       -DENABLE_CTEST=OFF -DBUILD_EXTERNAL=OFF -DCMAKE_CXX_FLAGS_RELEASE=-O1\ -DNDEBUG)
    want_debian_source(png libpng1.6 trixie cmake -DPNG_SHARED=OFF -DPNG_TESTS=OFF -DPNG_TOOLS=OFF)
    want_debian_source(jpeg libjpeg-turbo trixie cmake -DENABLE_SHARED=OFF -DWITH_TURBOJPEG=OFF -DWITH_SIMD=OFF)
    want_debian_source(webp libwebp trixie cmake -DWEBP_BUILD_ANIM_UTILS=OFF -DWEBP_BUILD_CWEBP=OFF
                       -DWEBP_BUILD_DWEBP=OFF -DWEBP_BUILD_GIF2WEBP=OFF -DWEBP_BUILD_IMG2WEBP=OFF
                       -DWEBP_BUILD_VWEBP=OFF -DWEBP_BUILD_WEBPINFO=OFF -DWEBP_BUILD_LIBWEBPMUX=OFF
                       -DWEBP_BUILD_WEBPMUX=OFF -DWEBP_BUILD_EXTRAS=OFF)
    want_debian_source(lz4 lz4 trixie copy)
endif()
build_debian_sources()

add_header_library(toml toml++)
add_header_library(doctest doctest)
add_header_library(json nlohmann)
add_header_library(xbyak xbyak)

add_header_library(fmt_headers ${fmt}/include/fmt)
add_foreign_library(fmt ${fmt}/src/format.cc)
target_link_libraries(fmt PUBLIC fmt_headers)

find_package(SDL3 REQUIRED CONFIG PATHS ${sdl} NO_DEFAULT_PATH NO_CMAKE_FIND_ROOT_PATH)
require_version(SDL 3.2 ${SDL3_VERSION})

set(ZLIB_USE_STATIC_LIBS ${WIN32})
find_package(ZLIB REQUIRED)
add_library(zlib INTERFACE)
target_link_libraries(zlib INTERFACE ZLIB::ZLIB)

add_library(system_fonts INTERFACE)
if(WIN32)
    target_include_directories(system_fonts SYSTEM INTERFACE ${freetype}/include/freetype2)
    target_link_libraries(system_fonts INTERFACE ${freetype}/lib/libfreetype.a)
else()
    find_package(Freetype REQUIRED)
    find_package(Fontconfig REQUIRED)
    target_link_libraries(system_fonts INTERFACE Freetype::Freetype Fontconfig::Fontconfig)
endif()

# None of its back ends: our own painters draw it.
require_header_version("Dear ImGui" 1.92 ${imgui}/imgui.h "define IMGUI_VERSION +\"([0-9]+)\\.([0-9]+)")
add_foreign_library(imgui ${imgui}/imgui.cpp ${imgui}/imgui_draw.cpp ${imgui}/imgui_tables.cpp
    ${imgui}/imgui_widgets.cpp ${imgui}/misc/cpp/imgui_stdlib.cpp ${imgui}/misc/freetype/imgui_freetype.cpp)
target_include_directories(imgui SYSTEM PUBLIC ${imgui})
target_compile_definitions(imgui PUBLIC IMGUI_ENABLE_FREETYPE IMGUI_USE_WCHAR32 IMGUI_DEFINE_MATH_OPERATORS
    IMGUI_DISABLE_OBSOLETE_FUNCTIONS IMGUI_DISABLE_DEFAULT_SHELL_FUNCTIONS IMGUI_DISABLE_WIN32_FUNCTIONS)
target_link_libraries(imgui PRIVATE system_fonts)

# volk opens Vulkan's loader at run time, so the program starts without one.
add_header_library(vulkan_headers vulkan vk_video volk.h)
require_header_version("Vulkan's headers" 1.3 ${vulkan_PATH}/vulkan_core.h
                       "VK_HEADER_VERSION_COMPLETE VK_MAKE_[A-Z_]+\\([0, ]*([0-9]+), ([0-9]+)")
find_installed_header(volk_SOURCE volk.c)
add_foreign_library(volk ${volk_SOURCE})
target_compile_definitions(volk PUBLIC VK_NO_PROTOTYPES)
target_link_libraries(volk PUBLIC vulkan_headers PRIVATE ${CMAKE_DL_LIBS})

if(WIN32)
    find_package(glslang REQUIRED CONFIG PATHS ${glslang} NO_DEFAULT_PATH NO_CMAKE_FIND_ROOT_PATH)
else()
    find_package(glslang REQUIRED CONFIG)
endif()
require_version(glslang 12.0 ${glslang_VERSION})
add_library(glslang_compiler INTERFACE)
target_link_libraries(glslang_compiler INTERFACE glslang::SPIRV glslang::glslang
                      glslang::glslang-default-resource-limits)

add_library(aac_decoder INTERFACE)
target_include_directories(aac_decoder SYSTEM INTERFACE ${ffmpeg}/include)
target_link_libraries(aac_decoder INTERFACE ${ffmpeg}/lib/libavcodec.a ${ffmpeg}/lib/libavutil.a
                      $<$<BOOL:${WIN32}>:bcrypt>)

add_library(image_codecs INTERFACE)
if(WIN32)
    target_include_directories(image_codecs SYSTEM INTERFACE ${png}/include ${jpeg}/include ${webp}/include)
    target_link_libraries(image_codecs INTERFACE ${png}/lib/libpng16.a ${jpeg}/lib/libjpeg.a
                          ${webp}/lib/libwebpdemux.a ${webp}/lib/libwebpdecoder.a $<TARGET_FILE:ZLIB::ZLIB>)
else()
    find_package(PkgConfig REQUIRED)
    pkg_check_modules(codecs REQUIRED IMPORTED_TARGET libpng>=1.6 libjpeg>=2.0 libwebpdemux>=1.0 libwebp)
    target_link_libraries(image_codecs INTERFACE PkgConfig::codecs)
endif()

if(WIN32)
    add_foreign_library(lz4 ${lz4}/lib/lz4.c ${lz4}/lib/lz4hc.c ${lz4}/lib/lz4frame.c ${lz4}/lib/xxhash.c)
    target_include_directories(lz4 SYSTEM PUBLIC ${lz4}/lib)
else()
    pkg_check_modules(system_lz4 REQUIRED IMPORTED_TARGET liblz4>=1.9)
    add_library(lz4 INTERFACE)
    target_link_libraries(lz4 INTERFACE PkgConfig::system_lz4)
endif()
