#version 330 core

// The filling of a polygon, or one band along its outline.

const int alongOutline = 1, flatOnOutline = 2, outlineIcons = 3, flatFilling = 4;

uniform mat4 vsuCPMatrix;
uniform vec3 vsuOrigin;
uniform int vsuShaderMode;                 // how the texture is laid: one of the above, or 0 for none
uniform float vsuExpOff;                   // from the outline to the middle of the band
uniform float vsuExpMul;                   // half the width of the band
uniform float vsuInvExpMulDelta;           // 1 / the height of the band's pattern
uniform float vsuInvExpMulDeltaTexAspect;  // 1 / its length
uniform vec2 vsuInvCartPatternSize;        // 1 / the size of the filling's pattern
uniform vec3 vsuProjPlaneOrigin;           // flat patterns lie on this plane
uniform vec3 vsuProjPlaneXAxis;
uniform vec3 vsuProjPlaneYAxis;

layout(location = 0) in vec3 vsiVertexPos;
layout(location = 1) in vec3 vsiExpansionVector;
layout(location = 2) in float vsiUCoord;
layout(location = 3) in vec2 vsiSegment;

out vec2 fsiTexCoords;
out vec2 fsiSegment;

void main() {
    bool isOdd = (gl_VertexID & 1) == 1;
    vec3 expansion = vsiExpansionVector * (vsuExpOff + (isOdd ? -vsuExpMul : vsuExpMul));
    gl_Position = vsuCPMatrix * vec4((vsiVertexPos - vsuOrigin) + expansion, 1.0);
    fsiSegment = vsiSegment;

    vec3 fromPlaneOrigin = (vsiVertexPos - vsuProjPlaneOrigin) + expansion;
    vec2 onPlane = vec2(dot(fromPlaneOrigin, vsuProjPlaneXAxis), dot(fromPlaneOrigin, vsuProjPlaneYAxis));
    switch (vsuShaderMode) {
        case alongOutline:
            fsiTexCoords = vec2(vsiUCoord * vsuInvExpMulDeltaTexAspect, float(isOdd));
            break;
        case flatOnOutline:
            fsiTexCoords = onPlane * vec2(vsuInvExpMulDeltaTexAspect, vsuInvExpMulDelta);
            break;
        case outlineIcons:
            fsiTexCoords = vec2(vsiUCoord, float(isOdd));
            break;
        case flatFilling:
            fsiTexCoords = onPlane * vsuInvCartPatternSize;
            break;
        default:
            fsiTexCoords = vec2(0.0);
    }
}
