# The files that travel inside the library, found there by their names in upper case. Whatever lies in resources/ is
# taken; add_resource(FILE) adds one that the build makes.
if(WIN32)
    enable_language(RC)
else()
    enable_language(ASM)
endif()

file(GLOB RESOURCE_FILES CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/resources/*.*)
list(FILTER RESOURCE_FILES EXCLUDE REGEX "\\.md$")

function(add_resource file)
    set(RESOURCE_FILES ${RESOURCE_FILES} ${file} PARENT_SCOPE)
endfunction()

# embed_resources(TARGET): makes an object library that holds them all.
function(embed_resources target)
    set(entries "")
    set(count 0)
    foreach(file ${RESOURCE_FILES})
        get_filename_component(name ${file} NAME)
        string(TOUPPER ${name} name)
        string(REPLACE " " "_" name ${name})
        if(WIN32)
            # The quotes belong to the name. Without a language of their own, entries would be joined.
            string(APPEND entries "\"\"\"${name}\"\"\" RCDATA \"${file}\"\nLANGUAGE 9,1\n")
        else()
            string(APPEND data "name${count}: .asciz \"${name}\"\n.balign 16\nfile${count}: .incbin \"${file}\"\nend${count}:\n")
            string(APPEND entries ".quad name${count}, file${count}, end${count} - file${count}\n")
        endif()
        math(EXPR count "${count} + 1")
    endforeach()

    if(WIN32)
        set(source ${CMAKE_BINARY_DIR}/resources.rc)
    else()
        set(source ${CMAKE_BINARY_DIR}/resources.S)
        string(CONCAT entries
            ".section .rodata\n${data}"
            ".globl vendramixEmbeddedFileCount\n.balign 8\nvendramixEmbeddedFileCount: .quad ${count}\n"
            ".section .data.rel.ro, \"aw\"\n.globl vendramixEmbeddedFiles\n.balign 8\nvendramixEmbeddedFiles:\n${entries}"
            ".section .note.GNU-stack, \"\"\n")
    endif()
    file(GENERATE OUTPUT ${source} CONTENT "${entries}")
    set_source_files_properties(${source} PROPERTIES OBJECT_DEPENDS "${RESOURCE_FILES}")
    add_library(${target} OBJECT ${source})
    set(VENDRAMIX_LAYERS ${VENDRAMIX_LAYERS} ${target} PARENT_SCOPE)
endfunction()
