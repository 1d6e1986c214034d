# What a host needs: the library, its header, a CMake package, and the notices of what travels inside the library.
include(CMakePackageConfigHelpers)
include(GNUInstallDirs)

set_target_properties(vendramix PROPERTIES EXPORT_NAME API)
install(TARGETS vendramix EXPORT Vendramix INCLUDES DESTINATION ${CMAKE_INSTALL_INCLUDEDIR})
install(FILES ${CMAKE_SOURCE_DIR}/include/vendramix.h TYPE INCLUDE)

set(package ${CMAKE_INSTALL_LIBDIR}/cmake/Vendramix)
install(EXPORT Vendramix NAMESPACE Vendramix:: FILE VendramixTargets.cmake DESTINATION ${package})
install(FILES ${CMAKE_SOURCE_DIR}/cmake/VendramixConfig.cmake DESTINATION ${package})
write_basic_package_version_file(VendramixConfigVersion.cmake COMPATIBILITY SameMajorVersion)
install(FILES ${CMAKE_BINARY_DIR}/VendramixConfigVersion.cmake DESTINATION ${package})

# Visual C++ wants an import library in its own form beside that of the GNU linker.
if(WIN32)
    find_program(DLLTOOL llvm-dlltool REQUIRED)
    set(import_library ${CMAKE_BINARY_DIR}/VendramixAPI.lib)
    add_custom_command(TARGET vendramix POST_BUILD VERBATIM
                       COMMAND ${DLLTOOL} -m i386:x86-64 -d ${export_file} -D $<TARGET_FILE_NAME:vendramix>
                               -l ${import_library})
    install(FILES ${import_library} TYPE LIB)
endif()

# The installed library is stripped. Its debug information lies beside it, where debuggers look for it.
set(library_folder $<IF:$<PLATFORM_ID:Windows>,${CMAKE_INSTALL_BINDIR},${CMAKE_INSTALL_LIBDIR}>)
install(CODE "
    set(library \"\$ENV{DESTDIR}\${CMAKE_INSTALL_PREFIX}/${library_folder}/$<TARGET_FILE_NAME:vendramix>\")
    execute_process(COMMAND ${CMAKE_OBJCOPY} --only-keep-debug \"$<TARGET_FILE:vendramix>\" \"\${library}.debug\"
                    COMMAND_ERROR_IS_FATAL ANY)
    execute_process(COMMAND ${CMAKE_OBJCOPY} --strip-unneeded \"--add-gnu-debuglink=\${library}.debug\"
                            \"$<TARGET_FILE:vendramix>\" \"\${library}\" COMMAND_ERROR_IS_FATAL ANY)
")

# Debian's packages whose code or data is inside, each with its copyright file.
set(inside libfreetype-dev lua-filesystem-dev fonts-open-sans ca-certificates libmagics++-data)
if(WIN32)
    list(APPEND inside zlib1g-dev libminizip-dev libpng-dev libjpeg62-turbo-dev libbrotli-dev liblzma-dev libsqlite3-dev
         libutf8proc-dev libtinyxml2-dev libpolyclipping-dev liblua5.3-dev libcurl4-openssl-dev libglew-dev
         gcc-mingw-w64-base mingw-w64-common)
endif()
set(notices ${CMAKE_INSTALL_DOCDIR}/notices)
foreach(name ${inside})
    file(REAL_PATH /usr/share/doc/${name}/copyright notice)
    string(REGEX REPLACE "-dev$" "" name ${name})
    install(FILES ${notice} DESTINATION ${notices} RENAME ${name}.txt)
endforeach()
install(FILES /usr/share/common-licenses/Apache-2.0 /usr/share/common-licenses/MPL-2.0 DESTINATION ${notices})
install(FILES ${CMAKE_SOURCE_DIR}/resources/README.md DESTINATION ${notices} RENAME data.md)
