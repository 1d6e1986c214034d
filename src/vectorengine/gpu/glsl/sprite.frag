#version 330 core
precision mediump float;

uniform sampler2D fsuTexture;

in vec2 fsiTexCoords;
in vec4 fsiMulColor;

out vec4 fsoColor;

void main() {
    fsoColor = fsiMulColor * texture(fsuTexture, fsiTexCoords);
    if (fsoColor.a == 0.0) discard;  // only the icon itself marks the stencil, not its quad
}
