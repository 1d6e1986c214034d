# The packaged libraries that the engine calls, one target each.
find_package(Threads REQUIRED)

# What the platform layer calls.
add_library(deps_system INTERFACE)
add_library(deps::system ALIAS deps_system)
if(WIN32)
    target_link_libraries(deps_system INTERFACE ws2_32 dbghelp ktmw32 gdi32 ntdll opengl32 deps::sqlite)
    target_link_options(deps_system INTERFACE LINKER:--wrap=__cxa_thread_atexit)  # see thread_exit.cpp
    # All libraries are static there, which some of their headers must know.
    add_compile_definitions(CURL_STATICLIB GLEW_STATIC LZMA_API_STATIC UTF8PROC_STATIC)
else()
    target_link_libraries(deps_system INTERFACE Threads::Threads ${CMAKE_DL_LIBS} backtrace crypto GL EGL X11)
endif()

# add_dependency(NAME HEADER LIBRARY target...): deps::NAME, with what it needs in turn. HEADER is as we include it.
function(add_dependency name header library)
    find_path(${name}_INCLUDE ${header} PATH_SUFFIXES freetype2 lua5.3 REQUIRED)
    find_library(${name}_LIBRARY ${library} REQUIRED)
    add_library(deps::${name} UNKNOWN IMPORTED GLOBAL)
    set_target_properties(deps::${name} PROPERTIES IMPORTED_LOCATION ${${name}_LIBRARY}
        INTERFACE_INCLUDE_DIRECTORIES ${${name}_INCLUDE} INTERFACE_LINK_LIBRARIES "${ARGN}")
endfunction()

add_dependency(zlib zlib.h z)
add_dependency(minizip minizip/unzip.h minizip deps::zlib)
add_dependency(png png.h png deps::zlib)
add_dependency(jpeg jpeglib.h jpeg)
add_dependency(brotlicommon brotli/types.h brotlicommon)
add_dependency(brotli brotli/decode.h brotlidec deps::brotlicommon)
add_dependency(lzma lzma.h lzma)
add_dependency(sqlite sqlite3.h sqlite3)
add_dependency(utf8proc utf8proc.h utf8proc)
add_dependency(tinyxml2 tinyxml2.h tinyxml2)
add_dependency(polyclipping polyclipping/clipper.hpp polyclipping)

# Our library hands on the functions of these two, so their code goes into it.
add_dependency(freetype ft2build.h libfreetype.a deps::png deps::brotli)
add_dependency(lua lua.hpp lua5.3-c++)
add_dependency(luafilesystem lfs.h liblua5.3-filesystem.a deps::lua)

if(WIN32)
    add_dependency(curl curl/curl.h curl deps::zlib crypt32 bcrypt ws2_32)
    add_dependency(glew GL/glew.h GLEW opengl32)
else()
    add_dependency(curl curl/curl.h curl)
    add_dependency(glew GL/glew.h GLEW GL EGL X11)

    # Tests and benchmarks hold our positions, triangles and loops against these.
    add_dependency(geographiclib GeographicLib/Geodesic.hpp GeographicLib)
    add_dependency(glu GL/glu.h GLU)
    add_dependency(tbb tbb/tbb.h tbb)
endif()
