#version 330 core

uniform mat4 vsuPrMatrix;
uniform mat4 vsuTrMatrix;

layout(location = 0) in vec2 vsiVertexPos;

void main() {
    gl_Position = vsuPrMatrix * (vsuTrMatrix * vec4(vsiVertexPos, -1.0, 1.0));
}
