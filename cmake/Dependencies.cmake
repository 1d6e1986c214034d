# The packaged libraries that the engine calls, one target each.
find_package(Threads REQUIRED)

# What the platform layer calls.
add_library(deps_system INTERFACE)
add_library(deps::system ALIAS deps_system)
if(WIN32)
    target_link_libraries(deps_system INTERFACE ws2_32 dbghelp ktmw32 synchronization gdi32 ntdll)
else()
    target_link_libraries(deps_system INTERFACE Threads::Threads ${CMAKE_DL_LIBS} backtrace)
endif()

# add_dependency(NAME HEADER LIBRARY): deps::NAME for a library without a CMake package of its own.
function(add_dependency name header library)
    find_path(${name}_INCLUDE ${header} REQUIRED)
    find_library(${name}_LIBRARY ${library} REQUIRED)
    add_library(deps_${name} INTERFACE)
    add_library(deps::${name} ALIAS deps_${name})
    target_include_directories(deps_${name} SYSTEM INTERFACE ${${name}_INCLUDE})
    target_link_libraries(deps_${name} INTERFACE ${${name}_LIBRARY})
endfunction()

add_dependency(sqlite sqlite3.h sqlite3)
add_dependency(png png.h png)
add_dependency(jpeg jpeglib.h jpeg)
add_dependency(zlib zlib.h z)
add_dependency(minizip minizip/unzip.h minizip)
add_dependency(utf8proc utf8proc.h utf8proc)
add_dependency(polyclipping polyclipping/clipper.hpp polyclipping)
add_dependency(tinyxml2 tinyxml2.h tinyxml2)
add_dependency(curl curl/curl.h curl)

# Tests and benchmarks hold our positions and triangles against these.
if(NOT WIN32)
    add_dependency(geographiclib GeographicLib/Geodesic.hpp GeographicLib)
    add_dependency(glu GL/glu.h GLU)
endif()
