#version 330 core

uniform mat4 vsuCPMatrix;
uniform vec3 vsuOrigin;
uniform float vsuExpMul0;                  // how far even vertices are pushed out,
uniform float vsuExpMul1;                  // and odd ones
uniform float vsuInvExpMulDelta;           // 1 / the height of the pattern, which is the width of the line
uniform float vsuInvExpMulDeltaTexAspect;  // 1 / the length of the pattern
uniform bool vsu2DUVMode;                  // the pattern lies flat on this plane:
uniform vec3 vsuProjPlaneOrigin;
uniform vec3 vsuProjPlaneXAxis;
uniform vec3 vsuProjPlaneYAxis;

layout(location = 0) in vec3 vsiVertexPos;
layout(location = 1) in vec3 vsiExpansionVector;
layout(location = 2) in float vsiUCoord;

out vec2 fsiTexCoords;

void main() {
    bool isOdd = (gl_VertexID & 1) == 1;
    vec3 expansion = vsiExpansionVector * (isOdd ? vsuExpMul1 : vsuExpMul0);
    gl_Position = vsuCPMatrix * vec4((vsiVertexPos - vsuOrigin) + expansion, 1.0);

    if (vsu2DUVMode) {
        vec3 onPlane = (vsiVertexPos - vsuProjPlaneOrigin) + expansion;
        fsiTexCoords = vec2(dot(onPlane, vsuProjPlaneXAxis) * vsuInvExpMulDeltaTexAspect,
                            dot(onPlane, vsuProjPlaneYAxis) * vsuInvExpMulDelta);
    } else {
        fsiTexCoords = vec2(vsiUCoord * vsuInvExpMulDeltaTexAspect, float(isOdd));
    }
}
