#version 330 core

uniform mat4 vsuPrMatrix;
uniform vec4 vsuColor1;  // of the text
uniform vec4 vsuColor2;  // of its halo, whose quad comes before each glyph's

layout(location = 0) in vec2 vsiVertexPos;
layout(location = 1) in vec2 vsiTexCoords;

out vec2 fsiTexCoords;
out vec4 fsiMulColor;

void main() {
    gl_Position = vsuPrMatrix * vec4(vsiVertexPos, -1.0, 1.0);
    fsiTexCoords = vsiTexCoords;
    fsiMulColor = (gl_VertexID / 6) % 2 == 0 ? vsuColor2 : vsuColor1;
}
