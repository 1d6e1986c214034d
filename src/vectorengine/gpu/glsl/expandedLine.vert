#version 330 core

uniform mat4 vsuCPMatrix;
uniform vec3 vsuOrigin;
uniform float vsuExpMul;  // half the width

layout(location = 0) in vec3 vsiVertexPos;
layout(location = 1) in vec3 vsiExpansionVector;

void main() {
    vec3 fromOrigin = vsiVertexPos - vsuOrigin;
    gl_Position = vsuCPMatrix * vec4(fromOrigin + vsiExpansionVector * vsuExpMul, 1.0);
}
