#version 330 core
precision mediump float;

uniform sampler2D fsuTexture;
uniform bool fsuNoDiscard;  // transparent fragments still reach the stencil

in vec2 fsiTexCoords;  // x below -1: untextured
in vec4 fsiMulColor;

out vec4 fsoColor;

void main() {
    vec4 texel = texture(fsuTexture, fsiTexCoords);
    fsoColor = fsiTexCoords.x < -1.0 ? fsiMulColor : fsiMulColor * texel;
    if (fsoColor.a == 0.0 && !fsuNoDiscard) discard;
}
