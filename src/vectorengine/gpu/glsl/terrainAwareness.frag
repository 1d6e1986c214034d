#version 330 core
precision highp float;

// Terrain by how near it comes to the aircraft's altitude.

uniform sampler2D fsuHeightMap;  // metres
uniform float fsuAltitude;
uniform float fsuTolerance;
uniform vec4 fsuTAWColors[3];    // safely below, within the tolerance, at or above

in vec2 fsiTexCoords;

out vec4 fsoColor;

// Cells without data hold about -9999. Nobody knows that they are safe.
const float lowestKnownHeight = -9000.0;

float cellAt(vec2 place) {
    return texelFetch(fsuHeightMap, clamp(ivec2(floor(place)), ivec2(0), textureSize(fsuHeightMap, 0) - 1), 0).r;
}

// The filter blends four cells, and one without data would pull a mountain beside it down to a harmless height.
float heightHere() {
    vec2 place = fsiTexCoords * vec2(textureSize(fsuHeightMap, 0));
    float lowest = min(min(cellAt(place + vec2(-0.5, -0.5)), cellAt(place + vec2(0.5, -0.5))),
                       min(cellAt(place + vec2(-0.5, 0.5)), cellAt(place + vec2(0.5, 0.5))));
    return lowest < lowestKnownHeight ? cellAt(place) : textureLod(fsuHeightMap, fsiTexCoords, 0.0).r;
}

void main() {
    float height = heightHere();
    fsoColor = fsuTAWColors[height >= fsuAltitude ? 2 : height >= fsuAltitude - fsuTolerance ? 1 : 0];
    if (height < lowestKnownHeight || fsoColor.a == 0.0) discard;
}
