# The files that travel inside the library, found there by their names in upper case: whatever lies in resources/, and
# what the build makes from resources/data/ and tools/.
if(WIN32)
    enable_language(RC)
else()
    enable_language(ASM)
endif()

# embed_files(TARGET FILE...): an object library that holds the files.
function(embed_files target)
    set(count 0)
    foreach(file ${ARGN})
        get_filename_component(name ${file} NAME)
        string(TOUPPER ${name} name)
        string(REPLACE " " "_" name ${name})
        if(WIN32)
            # The quotes belong to the name. Without a language of their own, entries would be joined.
            string(APPEND entries "\"\"\"${name}\"\"\" RCDATA \"${file}\"\nLANGUAGE 9,1\n")
        else()
            string(APPEND bytes "name${count}: .asciz \"${name}\"\n.balign 16\n"
                                "file${count}: .incbin \"${file}\"\nend${count}:\n")
            string(APPEND entries ".quad name${count}, file${count}, end${count} - file${count}\n")
        endif()
        math(EXPR count "${count} + 1")
    endforeach()

    if(WIN32)
        set(source ${CMAKE_BINARY_DIR}/${target}.rc)
    else()
        set(source ${CMAKE_BINARY_DIR}/${target}.S)
        string(CONCAT entries
            ".section .rodata\n${bytes}"
            ".globl vendramixEmbeddedFileCount\n.balign 8\nvendramixEmbeddedFileCount: .quad ${count}\n"
            ".section .data.rel.ro, \"aw\"\n.globl vendramixEmbeddedFiles\n.balign 8\nvendramixEmbeddedFiles:\n${entries}"
            ".section .note.GNU-stack, \"\"\n")
    endif()
    file(GENERATE OUTPUT ${source} CONTENT "${entries}\n")
    set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS "${ARGN}")
    add_library(${target} OBJECT ${source})
endfunction()

file(GLOB resource_files CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/resources/*.*)
list(FILTER resource_files EXCLUDE REGEX "\\.md$")
set(made ${CMAKE_BINARY_DIR}/resources)
file(MAKE_DIRECTORY ${made})

# The certificates of the authorities that vouch for servers, for hosts: the engine's own transfers trust what the system
# trusts.
file(GLOB authorities /usr/share/ca-certificates/mozilla/*.crt)
add_custom_command(OUTPUT ${made}/cacert.pem DEPENDS ${authorities} VERBATIM
                   COMMAND sh -c "cat /usr/share/ca-certificates/mozilla/*.crt > cacert.pem" WORKING_DIRECTORY ${made})
list(APPEND resource_files ${made}/cacert.pem)

# Databases.
find_program(SQLITE3 sqlite3 REQUIRED)
set(data ${CMAKE_SOURCE_DIR}/resources/data)
add_custom_command(OUTPUT ${made}/countries.db
    COMMAND ${CMAKE_COMMAND} -E rm -f ${made}/countries.db
    COMMAND ${SQLITE3} ${made}/countries.db ".read '${CMAKE_SOURCE_DIR}/tools/countries.sql'"
    DEPENDS ${data}/iso3166.tab ${CMAKE_SOURCE_DIR}/tools/countries.sql
    WORKING_DIRECTORY ${data} VERBATIM)
list(APPEND resource_files ${made}/countries.db)

# The map's data, which the data maker writes with the library's own geometry and encoding.
file(GLOB_RECURSE data_inputs CONFIGURE_DEPENDS
     tools/datamaker/* tools/writer/* ${data}/*.tsv ${data}/*.geojson
     src/geography/* src/vectordataengine/codec/* src/vectordataengine/messages/*.h)
list(APPEND data_inputs ${CMAKE_SOURCE_DIR}/tools/MakeData.cpp ${CMAKE_SOURCE_DIR}/cmake/make-data.sh)
set(databases ${made}/airspaces.vtdb ${made}/mora.vtdb ${made}/vmap0_borders.vtdb ${made}/waypoints.vtdb)
set(VENDRAMIX_WORLD ${CMAKE_BINARY_DIR}/world)  # for the sample server
set(layers layer_0.vtdb layer_5.vtdb layer_6.vtdb layer_7.vtdb)
list(TRANSFORM layers PREPEND ${VENDRAMIX_WORLD}/)
add_custom_command(OUTPUT ${databases} ${layers}
    COMMAND ${CMAKE_SOURCE_DIR}/cmake/make-data.sh ${CMAKE_BINARY_DIR} ${data_inputs}
    DEPENDS ${data_inputs} COMMENT "Looking for the map's data" USES_TERMINAL VERBATIM)
add_custom_target(world DEPENDS ${layers})
list(APPEND resource_files ${databases})

# Fonts.
find_path(OPEN_SANS OpenSans-Regular.ttf PATHS /usr/share/fonts/truetype/open-sans NO_CMAKE_FIND_ROOT_PATH REQUIRED)
foreach(face Regular Light Semibold Bold Italic)
    list(APPEND resource_files ${OPEN_SANS}/OpenSans-${face}.ttf)
endforeach()

# Icons. Their names are read from the sources that draw them.
file(GLOB icon_sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/tools/icons/*.cpp)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${icon_sources})
foreach(source ${icon_sources})
    file(READ ${source} text)
    string(REGEX MATCHALL "[A-Za-z0-9_@]+\\.png" names "${text}")
    list(APPEND icons ${names})
endforeach()
list(TRANSFORM icons PREPEND ${made}/)
add_executable(draw_icons ${CMAKE_SOURCE_DIR}/tools/DrawIcons.cpp ${icon_sources})
target_link_libraries(draw_icons PRIVATE vendramix_warnings deps::png)
add_custom_command(OUTPUT ${icons} COMMAND draw_icons ${made} DEPENDS draw_icons VERBATIM)
list(APPEND resource_files ${icons})

embed_files(resources ${resource_files})
add_dependencies(resources world)
list(APPEND VENDRAMIX_ROOMS resources)

# For programs that have no resources: on Linux the foundation looks for a table of them.
if(NOT WIN32)
    embed_files(no_resources)
endif()
