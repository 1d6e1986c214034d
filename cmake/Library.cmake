# The library that hosts load: all rooms, and the names of exports.txt as the only ones that can be seen from outside.
file(STRINGS ${CMAKE_SOURCE_DIR}/cmake/exports.txt exports REGEX "^[^#]")
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/cmake/exports.txt)

# The first file makes the linker take these functions out of the archives that hold them.
string(JOIN " " wanted ${exports})
file(CONFIGURE OUTPUT exports.ld CONTENT "EXTERN(${wanted})\n")
if(WIN32)
    string(JOIN "\n" visible EXPORTS ${exports})
    file(CONFIGURE OUTPUT exports.def CONTENT "${visible}\n")
    set(export_file ${CMAKE_BINARY_DIR}/exports.def)
else()
    string(JOIN "; " visible ${exports})
    file(CONFIGURE OUTPUT exports.map CONTENT "{ global: ${visible}; local: *; };\n")
endif()

add_library(vendramix SHARED ${export_file})
set_target_properties(vendramix PROPERTIES OUTPUT_NAME VendramixAPI LINKER_LANGUAGE CXX
                                           LINK_DEPENDS "${CMAKE_BINARY_DIR}/exports.ld;${export_file}")
target_include_directories(vendramix INTERFACE $<BUILD_INTERFACE:${CMAKE_SOURCE_DIR}/include>)
target_link_libraries(vendramix PRIVATE ${VENDRAMIX_ROOMS} ${CMAKE_BINARY_DIR}/exports.ld deps::freetype
                                        deps::luafilesystem)
if(WIN32)
    set_target_properties(vendramix PROPERTIES PREFIX "")
    # Known, so that the offsets in a stack trace lead back to lines.
    target_link_options(vendramix PRIVATE LINKER:--image-base=0x180000000)
else()
    target_link_options(vendramix PRIVATE LINKER:--version-script=${CMAKE_BINARY_DIR}/exports.map
                                          LINKER:-Bsymbolic-functions)
endif()
