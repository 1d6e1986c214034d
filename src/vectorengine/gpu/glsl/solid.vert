#version 330 core

uniform mat4 vsuCPMatrix;
uniform vec3 vsuOrigin;
uniform mat4 vsuTrMatrix;

layout(location = 0) in vec3 vsiVertexPos;

void main() {
    vec3 position = (vsuTrMatrix * vec4(vsiVertexPos, 1.0)).xyz;
    gl_Position = vsuCPMatrix * vec4(position - vsuOrigin, 1.0);
}
