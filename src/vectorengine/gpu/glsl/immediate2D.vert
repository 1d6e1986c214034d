#version 330 core

uniform mat4 vsuPrMatrix;
uniform mat4 vsuTrMatrix;
uniform float vsuZLevel;

layout(location = 0) in vec2 vsiVertexPos;
layout(location = 1) in vec2 vsiTexCoords;
layout(location = 2) in vec4 vsiMulColor;

out vec2 fsiTexCoords;
out vec4 fsiMulColor;

void main() {
    gl_Position = vsuPrMatrix * (vsuTrMatrix * vec4(vsiVertexPos, vsuZLevel, 1.0));
    fsiTexCoords = vsiTexCoords;
    fsiMulColor = vsiMulColor;
}
