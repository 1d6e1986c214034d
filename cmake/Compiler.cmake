# Warnings are errors on our own code; -ffp-contract=off keeps positions identical on every machine.
add_library(vendramix_warnings INTERFACE)
target_compile_options(vendramix_warnings INTERFACE -Wall -Wextra -Wpedantic -Werror
                       $<$<COMPILE_LANGUAGE:CXX>:-Wnon-virtual-dtor -Woverloaded-virtual>)
add_compile_options(-ffp-contract=off)

set(VENDRAMIX_SANITIZE "" CACHE STRING "Sanitizers to build with: address,undefined or thread")
if(VENDRAMIX_SANITIZE)
    add_compile_options(-fsanitize=${VENDRAMIX_SANITIZE} -fno-sanitize-recover=all -fno-omit-frame-pointer -Og -g1)
    add_link_options(-fsanitize=${VENDRAMIX_SANITIZE})
endif()

if(WIN32)
    add_link_options(-static)  # no library of the compiler beside ours
    add_compile_options(-gdwarf-4 -g1)  # its symbol look-up reads no newer form
endif()

find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CMAKE_CURRENT_LIST_DIR}/cached.sh)
    set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
endif()

# precompile(TARGET [HEADER...]): the headers that most files of the engine read, and these.
function(precompile target)
    set(headers ${ARGN} algorithm cmath functional map mutex core/containers/BaseArray.h core/containers/BaseDictionary.h
        core/logging/log.h core/notifications/NotificationCenter.h core/text/Format.h core/values/BaseNumber.h)
    list(TRANSFORM headers REPLACE "(.+)" "$<$<COMPILE_LANGUAGE:CXX>:<\\1$<ANGLE-R>>")
    target_precompile_headers(${target} PRIVATE ${headers})
endfunction()
