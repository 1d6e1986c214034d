#version 330 core
precision highp float;

// Terrain: coloured by its height, and shaded by its slope.

uniform sampler2D fsuHeightMap;   // metres
uniform vec2 fsuTexelDis;         // metres from one texel to the next
uniform bool fsuLightHeightMap;   // the map only tells sea (0) from land
uniform vec4 fsuColHgtTable[12];  // red, green, blue, and the height from which they apply, in ascending order
uniform int fsuCHTabMaxIdx;
uniform vec3 fsuLightDir;  // the way that the light travels
uniform float fsuBMax;     // brightness of a slope that faces the light,
uniform float fsuBMid;     // lies across it,
uniform float fsuBMin;     // and faces away
uniform vec4 fsuMulColor;

in vec2 fsiTexCoords;

out vec4 fsoColor;

vec3 colorOfHeight(float height) {
    int index = 0;
    for (int step = 8; step > 0; step /= 2)
        if (index + step <= fsuCHTabMaxIdx && height >= fsuColHgtTable[index + step].w) index += step;
    return fsuColHgtTable[index].rgb;
}

float brightness() {
    float left = textureOffset(fsuHeightMap, fsiTexCoords, ivec2(-1, 0)).r;
    float right = textureOffset(fsuHeightMap, fsiTexCoords, ivec2(1, 0)).r;
    float down = textureOffset(fsuHeightMap, fsiTexCoords, ivec2(0, -1)).r;
    float up = textureOffset(fsuHeightMap, fsiTexCoords, ivec2(0, 1)).r;
    vec3 alongX = vec3(2.0 * fsuTexelDis.x, 0.0, right - left);
    vec3 alongY = vec3(0.0, 2.0 * fsuTexelDis.y, up - down);

    float away = dot(fsuLightDir, cross(alongX, alongY)) * inversesqrt(dot(alongX, alongX) * dot(alongY, alongY));
    return fsuBMid - away * (away < 0.0 ? fsuBMax - fsuBMid : fsuBMid - fsuBMin);
}

void main() {
    float height = texture(fsuHeightMap, fsiTexCoords).r;
    vec3 color = fsuLightHeightMap ? fsuColHgtTable[height == 0.0 ? 0 : 1].rgb : colorOfHeight(height) * brightness();
    fsoColor = fsuMulColor * vec4(color, 1.0);
}
