# Where other people's libraries come from: Debian's headers, and Debian's source packages.

# add_header_library(name header-or-folder...)
# The cross compiler must not see /usr/include, so headers are linked into a folder by name. Without a path they are
# Debian's installed ones.
function(add_header_library name)
    set(links ${CMAKE_BINARY_DIR}/include/third_party)
    file(MAKE_DIRECTORY ${links})
    foreach(entry ${ARGN})
        set(path ${entry})
        if(NOT IS_ABSOLUTE ${entry})
            find_installed_header(${entry}_PATH ${entry})
            set(path ${${entry}_PATH})
        endif()
        get_filename_component(header ${path} NAME)
        file(CREATE_LINK ${path} ${links}/${header} SYMBOLIC)
    endforeach()
    add_library(${name} INTERFACE)
    target_include_directories(${name} SYSTEM INTERFACE ${links})
endfunction()

function(find_installed_header result entry)
    find_file(${result} ${entry} PATHS /usr/local/include /usr/include
              NO_DEFAULT_PATH NO_CMAKE_FIND_ROOT_PATH REQUIRED)
endfunction()

# add_foreign_library(name sources...): compiled by our build, but its warnings are not ours to mend.
function(add_foreign_library name)
    add_library(${name} STATIC EXCLUDE_FROM_ALL ${ARGN})
    target_compile_options(${name} PRIVATE -w)
endfunction()

# want_debian_source(prefix-variable package[=version] suite cmake|configure|copy options...)
# For a library without a binary package. Its prefix, in the user's cache folder, serves all clones, and is
# filled by the next build_debian_sources(). A suite that is not released yet changes its versions: name one.
function(want_debian_source prefix package suite recipe)
    set(cache $ENV{XDG_CACHE_HOME})
    if(NOT cache)
        set(cache $ENV{HOME}/.cache)
    endif()
    string(SHA1 variant "${suite} ${ARGN}")
    string(SUBSTRING ${variant} 0 8 variant)
    set(system ${CMAKE_SYSTEM_NAME})
    if(recipe STREQUAL "copy")
        set(system source)
    elseif(recipe STREQUAL "cmake")
        list(APPEND ARGN -DCMAKE_TOOLCHAIN_FILE=${CMAKE_TOOLCHAIN_FILE})
    endif()
    string(REPLACE = - name ${package})
    set(folder ${cache}/morvek-build/${name}-${system}-${variant})
    set_property(GLOBAL APPEND PROPERTY debian_source_commands
        COMMAND ${CMAKE_SOURCE_DIR}/tools/build_debian_source.sh ${package} ${suite} ${folder} ${recipe} ${ARGN})
    set(${prefix} ${folder} PARENT_SCOPE)
endfunction()

# The commands of one execute_process run side by side, which hides each one's download and configuring.
function(build_debian_sources)
    get_property(commands GLOBAL PROPERTY debian_source_commands)
    execute_process(${commands} COMMAND_ERROR_IS_FATAL ANY)
endfunction()

# require_version(library needed found)
function(require_version library needed found)
    if(found VERSION_LESS needed)
        message(FATAL_ERROR "Morvek needs ${library} ${needed} or later, and this computer has ${found}.")
    endif()
endfunction()

# require_header_version(library needed header regex): the groups of `regex` are the version's parts.
function(require_header_version library needed header regex)
    file(READ ${header} content)
    string(REGEX MATCH "${regex}" ignored "${content}")
    require_version("${library}" ${needed} "${CMAKE_MATCH_1}.${CMAKE_MATCH_2}")
endfunction()
