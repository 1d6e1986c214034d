#version 330 core
precision mediump float;

uniform vec4 fsuObjColor;

out vec4 fsoColor;

void main() {
    fsoColor = fsuObjColor;
}
