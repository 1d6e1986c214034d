/*
 * Chooses the OpenGL call that makes or deletes a name of the given kind. Each call needs a
 * current context.
 */
#include "vectorengine/gpu/GLName.h"

#include <GL/glew.h>

uint32_t generateGLName(GLNameKind kind) {
    GLuint name = 0;
    switch (kind) {
        case GLNameKind::Buffer:
            glGenBuffers(1, &name);
            break;
        case GLNameKind::VertexArray:
            glGenVertexArrays(1, &name);
            break;
        case GLNameKind::Texture:
            glGenTextures(1, &name);
            break;
        case GLNameKind::Framebuffer:
            glGenFramebuffers(1, &name);
            break;
        case GLNameKind::Renderbuffer:
            glGenRenderbuffers(1, &name);
            break;
        case GLNameKind::Program:
            // Programs come singly, as a return value, and not through an array; 0 means that
            // OpenGL could not create one.
            return glCreateProgram();
    }
    return name;
}

void deleteGLName(GLNameKind kind, uint32_t name) {
    switch (kind) {
        case GLNameKind::Buffer:
            // These functions read an array of names, so they get the address of the parameter, as
            // an array of one. The caller's own number stays as it was.
            return glDeleteBuffers(1, &name);
        case GLNameKind::VertexArray:
            return glDeleteVertexArrays(1, &name);
        case GLNameKind::Texture:
            return glDeleteTextures(1, &name);
        case GLNameKind::Framebuffer:
            return glDeleteFramebuffers(1, &name);
        case GLNameKind::Renderbuffer:
            return glDeleteRenderbuffers(1, &name);
        case GLNameKind::Program:
            return glDeleteProgram(name);
    }
}
