# The engine's GLSL files as C++ texts: glsl/sprite.vert becomes glsl::sprite_vert in "glslTexts.h".
set(gpu ${CMAKE_SOURCE_DIR}/src/vectorengine/gpu)
file(GLOB shader_files CONFIGURE_DEPENDS ${gpu}/glsl/*)
set_property(DIRECTORY APPEND PROPERTY CMAKE_CONFIGURE_DEPENDS ${shader_files})

set(shader_texts "")
foreach(file ${shader_files})
    get_filename_component(name ${file} NAME)
    string(MAKE_C_IDENTIFIER ${name} name)
    file(READ ${file} text)
    string(APPEND shader_texts "constexpr char ${name}[] = R\"glsl(${text})glsl\";\n")
endforeach()

file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/glsl/glslTexts.h CONTENT "namespace glsl {\n@shader_texts@}\n" @ONLY)
set_source_files_properties(${gpu}/VEShaders.cpp PROPERTIES INCLUDE_DIRECTORIES ${CMAKE_BINARY_DIR}/glsl)
