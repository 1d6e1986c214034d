#version 330 core

uniform vec4 vsuColor1;  // of the text
uniform vec4 vsuColor2;  // of its halo, whose quad comes before each glyph's
uniform vec2 vsuZFade;

layout(location = 0) in vec3 vsiVertexPos;  // in clip space
layout(location = 1) in vec2 vsiTexCoords;
layout(location = 2) in float vsiAlpha;

out vec2 fsiTexCoords;
out vec4 fsiMulColor;

// 1 up to the first depth, 0 from the second on. The two may be equal.
float fadeAt(float z) {
    if (z <= vsuZFade.x) return 1.0;
    return z >= vsuZFade.y ? 0.0 : (vsuZFade.y - z) / (vsuZFade.y - vsuZFade.x);
}

void main() {
    gl_Position = vec4(vsiVertexPos, 1.0);
    fsiTexCoords = vsiTexCoords;
    fsiMulColor = ((gl_VertexID / 6) % 2 == 0 ? vsuColor2 : vsuColor1) * (vsiAlpha * fadeAt(vsiVertexPos.z));
}
