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
        COMMENT "Embedding ${name}")
    target_sources(${target} PRIVATE ${folder}/embedded/${name}.h)
    target_include_directories(${target} PRIVATE ${folder})
endfunction()
