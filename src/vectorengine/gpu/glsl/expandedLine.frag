#version 330 core
precision mediump float;

uniform vec4 fsuColor;
uniform bool fsuCheckboard;
uniform float fsuCheckPtSize;  // pixels

out vec4 fsoColor;

void main() {
    if (fsuCheckboard) {
        bvec2 isEven = lessThan(mod(gl_FragCoord.xy, 2.0 * fsuCheckPtSize), vec2(fsuCheckPtSize));
        if (isEven.x == isEven.y) discard;
    }
    fsoColor = fsuColor;
}
