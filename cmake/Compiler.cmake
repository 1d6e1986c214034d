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
    set(CMAKE_CXX_COMPILER_LAUNCHER ${CCACHE})
    set(CMAKE_C_COMPILER_LAUNCHER ${CCACHE})
endif()
