#version 330 core

uniform mat4 vsuCPMatrix;
uniform vec3 vsuOrigin;
uniform mat4 vsuTrMatrix;
uniform float vsuUOffset;                  // moves the pattern along the line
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
layout(location = 2) in vec2 vsiTexCoords;
layout(location = 3) in vec4 vsiMulColor;

out vec4 fsiMulColor;
out vec2 fsiTexCoords;

void main() {
    bool isOdd = (gl_VertexID & 1) == 1;
    vec3 position = (vsuTrMatrix * vec4(vsiVertexPos, 1.0)).xyz;
    vec3 expansion = mat3(vsuTrMatrix) * vsiExpansionVector * (isOdd ? vsuExpMul1 : vsuExpMul0);
    gl_Position = vsuCPMatrix * vec4((position - vsuOrigin) + expansion, 1.0);
    fsiMulColor = vsiMulColor;

    if (vsu2DUVMode) {
        vec3 onPlane = (position - vsuProjPlaneOrigin) + expansion;
        fsiTexCoords = vec2(dot(onPlane, vsuProjPlaneXAxis) * vsuInvExpMulDeltaTexAspect,
                            dot(onPlane, vsuProjPlaneYAxis) * vsuInvExpMulDelta);
    } else {
        fsiTexCoords = vec2(vsiTexCoords.x * vsuInvExpMulDeltaTexAspect + vsuUOffset, vsiTexCoords.y);
    }
}
