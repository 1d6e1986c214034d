# Each folder directly under src/ is one object library, so that files which only register a class are kept.
set(VENDRAMIX_ROOMS "")

if(WIN32)
    set(OTHER_SYSTEM linux)
else()
    set(OTHER_SYSTEM windows)
endif()

# add_room(NAME USES target...): src/NAME with all its sources.
function(add_room name)
    cmake_parse_arguments(ROOM "" "" "USES" ${ARGN})
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/src/${name}/*.cpp)
    list(FILTER sources EXCLUDE REGEX "/src/platform/${OTHER_SYSTEM}/")
    add_library(${name} OBJECT ${sources})
    target_include_directories(${name} PUBLIC ${CMAKE_SOURCE_DIR}/src ${CMAKE_SOURCE_DIR}/include)
    target_link_libraries(${name} PUBLIC ${ROOM_USES} PRIVATE vendramix_warnings)
    # What is delivered does without: a missing include then shows, and the optimiser raises no false alarms.
    list(LENGTH sources count)
    if(VENDRAMIX_SANITIZE AND count GREATER 10 AND NOT name STREQUAL platform)
        precompile(${name})
    endif()
    set(VENDRAMIX_ROOMS ${VENDRAMIX_ROOMS} ${name} PARENT_SCOPE)
endfunction()
