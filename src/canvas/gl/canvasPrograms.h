#pragma once

/// The sources of the canvas's two programs, in the first language of a compatibility context.
namespace canvasPrograms {

/// Stands before each vertex stage.
inline constexpr const char* vertexPrelude = R"(
attribute vec3 kvVtxPosition3D;
attribute vec2 kvVtxPosition2D;
attribute vec3 kvVtxColorRGB;
attribute vec4 kvVtxColorRGBA;
attribute vec3 kvVtxNormal;
attribute vec3 kvVtxTex0Coord3D;
attribute vec2 kvVtxTex0Coord2D;
attribute float kvVtxTex0Coord1D;

uniform int kvIsVtxPosition, kvIsVtxTex0Coord;
uniform mat4 kvMatVertex, kvMatTexture0;
uniform float kvPointSize;

vec4 position() {
    if (kvIsVtxPosition == 3) return kvMatVertex * vec4(kvVtxPosition3D, 1.0);
    if (kvIsVtxPosition == 2) return kvMatVertex * vec4(kvVtxPosition2D, 0.0, 1.0);
    return vec4(0.0, 0.0, 0.0, 1.0);
}
)";

inline constexpr const char* genericVertex = R"(
uniform int kvIsVtxNormal, kvIsVtxColor;
uniform mat4 kvMatModelview;
uniform mat3 kvMatNormal;
uniform mat4 kvMatTexture1, kvMatTexture2, kvMatTexture3, kvMatTexture4, kvMatTexture5, kvMatTexture6, kvMatTexture7;
uniform vec4 kvColor;
uniform int kvLighting, kvLightAmbient;
uniform vec4 kvLightAmbientColor;
uniform int kvLightType[8];
uniform vec4 kvLightColor[8], kvLightPosition[8];
uniform float kvLightWidth[8];

varying vec4 color, light;
varying vec3 texCoord;

vec4 vertexColor() {
    if (kvIsVtxColor == 4) return kvVtxColorRGBA;
    if (kvIsVtxColor == 3) return vec4(kvVtxColorRGB, 1.0);
    return kvColor;
}

vec4 vertexTexCoord() {
    if (kvIsVtxTex0Coord == 2) return kvMatTexture0 * vec4(kvVtxTex0Coord2D, 0.0, 1.0);
    if (kvIsVtxTex0Coord == 3) return kvMatTexture0 * vec4(kvVtxTex0Coord3D, 1.0);
    if (kvIsVtxTex0Coord == 1) return kvMatTexture0 * vec4(kvVtxTex0Coord1D, 0.0, 0.0, 1.0);
    return vec4(0.5, 0.5, 0.5, 1.0);
}

vec4 vertexLight() {
    if (kvLighting == 0) return vec4(1.0);
    vec4 sum = kvLightAmbient != 0 ? kvLightAmbientColor : vec4(0.0);
    vec3 normal = normalize(kvMatNormal * kvVtxNormal);
    for (int i = 0; i < kvLighting; ++i) {
        if (kvLightType[i] == 2 && kvIsVtxNormal != 0)
            sum += kvLightColor[i] * max(0.0, dot(normal, kvLightPosition[i].xyz));
        else if (kvLightType[i] == 1)
            sum += kvLightColor[i];
    }
    return sum;
}

void main() {
    gl_Position = position();
    gl_PointSize = kvPointSize;
    color = vertexColor();
    texCoord = vertexTexCoord().xyz;
    light = vertexLight();
}
)";

inline constexpr const char* genericFragment = R"(
uniform int kvFragLighting, kvIsTex0, kvTexModulate;
uniform float kvAlphaTest;
uniform sampler2D kvTex0;

varying vec4 color, light;
varying vec3 texCoord;

void main() {
    vec4 result = color;
    if (kvIsTex0 == 1) {
        result = texture2D(kvTex0, texCoord.st);
        if (kvTexModulate == 1) result *= color;
    }
    if (kvFragLighting != 0) result *= light;
    if (kvAlphaTest != 0.0 && result.a < kvAlphaTest) discard;
    gl_FragColor = result;
}
)";

inline constexpr const char* textureVertex = R"(
varying vec2 texCoord;

void main() {
    gl_Position = position();
    gl_PointSize = kvPointSize;
    texCoord = (kvMatTexture0 * vec4(kvVtxTex0Coord2D, 0.0, 1.0)).st;
}
)";

inline constexpr const char* textureFragment = R"(
uniform sampler2D kvTex0;

varying vec2 texCoord;

void main() {
    vec4 texel = texture2D(kvTex0, texCoord);
    if (texel.a == 0.0) discard;
    gl_FragColor = texel;
}
)";

}  // namespace canvasPrograms
