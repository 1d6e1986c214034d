#version 330 core
precision mediump float;

uniform sampler2D fsuTexture;
uniform vec4 fsuMulColor;

in vec2 fsiTexCoords;

out vec4 fsoColor;

void main() {
    fsoColor = fsuMulColor * texture(fsuTexture, fsiTexCoords);
}
