# What single floors need beyond their sources: system libraries, embedded files, flags of single files.
target_link_libraries(base PUBLIC ${CMAKE_DL_LIBS})

# Sources named *_avx2.cpp are only called after the processor was asked.
file(GLOB_RECURSE avx2_sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/*_avx2.cpp)
set_source_files_properties(${avx2_sources} PROPERTIES COMPILE_OPTIONS "-mavx2;-mno-fma" SKIP_PRECOMPILE_HEADERS ON)

# Stand-ins for bodies that are not written yet. Linked last, so that a real body wins by itself.
add_floor(stubs)
target_include_directories(stubs PRIVATE src)
foreach(floor memory fs platform cpu gpu recompiler core frontend)
    target_link_libraries(${floor} INTERFACE stubs)
endforeach()
target_link_libraries(stubs PUBLIC base)
