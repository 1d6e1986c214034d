#version 330 core
precision highp float;

uniform sampler2D fsuTexture;
uniform bool fsuTextured;
uniform vec4 fsuMulColor;

// Icons along the outline; all lengths are measured along it.
uniform bool fsuOutlineIcons;
uniform bool fsuFlipOutlineIcon;
uniform float fsuOutlineIconCartHSize;   // half an icon
uniform float fsuOutlineIconCartRepeat;  // from the middle of one to the next
uniform float fsuOutlineCartLength;

in vec2 fsiTexCoords;
in vec2 fsiSegment;  // twice the number of the run between two corners plus the fraction of it behind; its length

out vec4 fsoColor;

// Only whole icons are drawn: none that the start or the end of the outline or a corner would cut.
bool isWholeIcon(float u, float iconMiddle) {
    float halfIcon = fsuOutlineIconCartHSize;
    bool isInCorner = (int(fsiSegment.x) & 1) == 1;
    float runStart = u - fract(fsiSegment.x) * fsiSegment.y;
    return !isInCorner && u > halfIcon && iconMiddle < fsuOutlineCartLength - halfIcon &&
           iconMiddle > runStart + halfIcon && iconMiddle < runStart + fsiSegment.y - halfIcon;
}

vec4 iconTexel() {
    float u = fsiTexCoords.x;
    float halfIcon = fsuOutlineIconCartHSize;
    float fromMiddle = mod(u, fsuOutlineIconCartRepeat);
    if (fromMiddle >= fsuOutlineIconCartRepeat - halfIcon) fromMiddle -= fsuOutlineIconCartRepeat;
    if (abs(fromMiddle) > halfIcon || !isWholeIcon(u, u - fromMiddle)) discard;

    vec2 inIcon = vec2(1.0 - (fromMiddle + halfIcon) / (2.0 * halfIcon), fsiTexCoords.y);
    return textureLod(fsuTexture, fsuFlipOutlineIcon ? 1.0 - inIcon : inIcon, 0.0);
}

void main() {
    fsoColor = fsuMulColor;
    if (fsuTextured) fsoColor *= fsuOutlineIcons ? iconTexel() : texture(fsuTexture, fsiTexCoords);
}
