#pragma once

#include <array>

#include "vectorengine/gpu/VEProgram.h"

/// The fourteen programs that everything is drawn with; their texts are in glsl/. The display renderer owns them, and
/// they belong to the thread that draws.
///
/// Every colour that reaches a program is premultiplied, and textures are read from unit 0.
class VEShaders {
public:
    /// Red, green and blue of the heights from `lowerBound` metres up to the next entry's.
    struct HeightColor {
        float red = 0, green = 0, blue = 0, lowerBound = 0;
    };
    static constexpr std::size_t mostHeightColors = 12;

    /// Draws in the world. Positions are first taken relative to an origin near the eye, which floats do without loss,
    /// and `vsuCPMatrix` takes them on from there: so nothing trembles when the camera is close.
    struct World : VEProgram {
        using VEProgram::VEProgram;
        VEUniform<VEMatrix4> vsuCPMatrix{this, "vsuCPMatrix"};
        VEUniform<VEVector3> vsuOrigin{this, "vsuOrigin"};
    };

    /// Can lay a texture flat on the map, by a plane that touches the globe.
    struct Patterned : World {
        using World::World;
        VEUniform<VEVector3> vsuProjPlaneOrigin{this, "vsuProjPlaneOrigin"};
        VEUniform<VEVector3> vsuProjPlaneXAxis{this, "vsuProjPlaneXAxis"};
        VEUniform<VEVector3> vsuProjPlaneYAxis{this, "vsuProjPlaneYAxis"};
        VEUniform<float> vsuInvExpMulDelta{this, "vsuInvExpMulDelta"};
        VEUniform<float> vsuInvExpMulDeltaTexAspect{this, "vsuInvExpMulDeltaTexAspect"};
        VEUniform<bool> fsuTextured{this, "fsuTextured"};

        void setProjectionPlane(const VETangentPlane& plane);
        /// The pattern is as high as the band is wide.
        void setPatternSize(float height, float aspectRatio);
    };

    /// Pushes even vertices out by one length and odd ones by another.
    struct Band : Patterned {
        using Patterned::Patterned;
        VEUniform<float> vsuExpMul0{this, "vsuExpMul0"};
        VEUniform<float> vsuExpMul1{this, "vsuExpMul1"};
        VEUniform<bool> vsu2DUVMode{this, "vsu2DUVMode"};
    };

    struct Solid : World {
        using World::World;
        VEUniform<VEMatrix4> vsuTrMatrix{this, "vsuTrMatrix"};
        VEUniform<ColorRGBA> fsuObjColor{this, "fsuObjColor"};
    };

    struct Textured : World {
        using World::World;
        VEUniform<VEMatrix4> vsuTrMatrix{this, "vsuTrMatrix"};
        VEUniform<ColorRGBA> fsuMulColor{this, "fsuMulColor"};
    };

    struct HeightColored : World {
        using World::World;
        VEUniform<VEMatrix4> vsuTrMatrix{this, "vsuTrMatrix"};
        VEUniform<std::array<ColorRGBA, mostHeightColors>> fsuColHgtTable{this, "fsuColHgtTable"};
        VEUniform<int32_t> fsuCHTabMaxIdx{this, "fsuCHTabMaxIdx"};
        VEUniform<float> fsuBMax{this, "fsuBMax"};
        VEUniform<float> fsuBMid{this, "fsuBMid"};
        VEUniform<float> fsuBMin{this, "fsuBMin"};
        VEUniform<ColorRGBA> fsuMulColor{this, "fsuMulColor"};
        VEUniform<VEVector3> fsuLightDir{this, "fsuLightDir"};
        VEUniform<VEVector2> fsuTexelDis{this, "fsuTexelDis"};
        VEUniform<bool> fsuLightHeightMap{this, "fsuLightHeightMap"};
    };

    struct TerrainAwareness : World {
        using World::World;
        VEUniform<VEMatrix4> vsuTrMatrix{this, "vsuTrMatrix"};
        VEUniform<float> fsuAltitude{this, "fsuAltitude"};
        VEUniform<float> fsuTolerance{this, "fsuTolerance"};
        VEUniform<std::array<ColorRGBA, 3>> fsuTAWColors{this, "fsuTAWColors"};
    };

    struct ExpandedLine : World {
        using World::World;
        VEUniform<float> vsuExpMul{this, "vsuExpMul"};
        VEUniform<ColorRGBA> fsuColor{this, "fsuColor"};
        VEUniform<bool> fsuCheckboard{this, "fsuCheckboard"};
        VEUniform<float> fsuCheckPtSize{this, "fsuCheckPtSize"};
    };

    struct StyledLine : Band {
        using Band::Band;
        VEUniform<ColorRGBA> fsuMulColor{this, "fsuMulColor"};
    };

    struct AnimatedLine : Band {
        using Band::Band;
        VEUniform<VEMatrix4> vsuTrMatrix{this, "vsuTrMatrix"};
        VEUniform<float> vsuUOffset{this, "vsuUOffset"};
        VEUniform<float> fsuAlpha{this, "fsuAlpha"};
    };

    struct StyledPolygon : Patterned {
        using Patterned::Patterned;
        enum Mode : int32_t { Untextured, AlongOutline, FlatOnOutline, OutlineIcons, FlatFilling };

        VEUniform<VEVector2> vsuInvCartPatternSize{this, "vsuInvCartPatternSize"};
        VEUniform<int32_t> vsuShaderMode{this, "vsuShaderMode"};
        VEUniform<float> vsuExpOff{this, "vsuExpOff"};
        VEUniform<float> vsuExpMul{this, "vsuExpMul"};
        VEUniform<ColorRGBA> fsuMulColor{this, "fsuMulColor"};
        VEUniform<bool> fsuOutlineIcons{this, "fsuOutlineIcons"};
        VEUniform<bool> fsuFlipOutlineIcon{this, "fsuFlipOutlineIcon"};
        VEUniform<float> fsuOutlineIconCartHSize{this, "fsuOutlineIconCartHSize"};
        VEUniform<float> fsuOutlineIconCartRepeat{this, "fsuOutlineIconCartRepeat"};
        VEUniform<float> fsuOutlineCartLength{this, "fsuOutlineCartLength"};
    };

    /// Takes positions in clip space.
    struct Sprite : VEProgram {
        using VEProgram::VEProgram;
        VEUniform<ColorRGBA> vsuMulColor{this, "vsuMulColor"};
        VEUniform<VEVector2> vsuZFade{this, "vsuZFade"};
    };

    /// Likewise. Of the quads, six vertices each, every other one from the first has colour 2: the halo.
    struct Glyph3D : VEProgram {
        using VEProgram::VEProgram;
        VEUniform<ColorRGBA> vsuColor1{this, "vsuColor1"};
        VEUniform<ColorRGBA> vsuColor2{this, "vsuColor2"};
        VEUniform<VEVector2> vsuZFade{this, "vsuZFade"};
    };

    struct Solid2D : VEProgram {
        using VEProgram::VEProgram;
        VEUniform<VEMatrix4> vsuTrMatrix{this, "vsuTrMatrix"};
        VEUniform<VEMatrix4> vsuPrMatrix{this, "vsuPrMatrix"};
        VEUniform<ColorRGBA> fsuObjColor{this, "fsuObjColor"};
    };

    struct Textured2D : VEProgram {
        using VEProgram::VEProgram;
        VEUniform<VEMatrix4> vsuTrMatrix{this, "vsuTrMatrix"};
        VEUniform<VEMatrix4> vsuPrMatrix{this, "vsuPrMatrix"};
        VEUniform<ColorRGBA> fsuMulColor{this, "fsuMulColor"};
    };

    /// Colours as in `Glyph3D`.
    struct Glyph2D : VEProgram {
        using VEProgram::VEProgram;
        VEUniform<VEMatrix4> vsuPrMatrix{this, "vsuPrMatrix"};
        VEUniform<ColorRGBA> vsuColor1{this, "vsuColor1"};
        VEUniform<ColorRGBA> vsuColor2{this, "vsuColor2"};
    };

    /// A vertex whose u is below -1 is untextured.
    struct Immediate2D : VEProgram {
        using VEProgram::VEProgram;
        VEUniform<VEMatrix4> vsuTrMatrix{this, "vsuTrMatrix"};
        VEUniform<VEMatrix4> vsuPrMatrix{this, "vsuPrMatrix"};
        VEUniform<float> vsuZLevel{this, "vsuZLevel"};
        VEUniform<bool> fsuNoDiscard{this, "fsuNoDiscard"};
    };

    /// Needs a current context.
    VEShaders();

    /// Those of the display renderer, which is made if need be.
    static VEShaders& shared();

    /// Compiles and links. What fails is logged, and the program is returned all the same.
    static GLProgram prepareShader(const char* vertexSource, const char* fragmentSource);

    // These do nothing off the thread that draws, and leave no program in use.

    /// By how much slopes are brightened that face the light, lie across it, and face away. Ignored unless the values
    /// descend.
    static void setHillShading(float max, float mid, float min);
    /// From the lowest up; ignored unless there are 2 to 12.
    static void setHeightColorTable(std::span<const HeightColor> entries);
    /// For ground that is safely below the aircraft, within the tolerance of it, and at or above it; not premultiplied.
    static void setTerrainAwarenessColors(const std::array<ColorRGBA, 3>& colors, float tolerance);

    Solid solid;
    Textured textured;
    HeightColored heightColored;
    TerrainAwareness terrainAwareness;
    ExpandedLine expandedLine;
    StyledLine styledLine;
    AnimatedLine animatedLine;
    StyledPolygon styledPolygon;
    Sprite sprite;
    Glyph3D glyph3D;
    Solid2D solid2D;
    Textured2D textured2D;
    Glyph2D glyph2D;
    Immediate2D immediate2D;

private:
    void applyHillShading(float max, float mid, float min);
    void applyHeightColorTable(std::span<const HeightColor> entries);
    void applyTerrainAwarenessColors(const std::array<ColorRGBA, 3>& colors, float tolerance);
};
