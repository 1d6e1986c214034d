#version 330 core
precision mediump float;

uniform sampler2D fsuTexture;
uniform bool fsuTextured;
uniform float fsuAlpha;

in vec4 fsiMulColor;
in vec2 fsiTexCoords;

out vec4 fsoColor;

void main() {
    fsoColor = fsiMulColor * fsuAlpha;
    if (fsuTextured) fsoColor *= texture(fsuTexture, fsiTexCoords);
    if (fsoColor.a == 0.0) discard;  // the gaps of a pattern leave the stencil alone
}
