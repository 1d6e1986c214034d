#pragma once

#include "vectorengine/data/VEColor.h"
#include "vectorengine/data/VEVector.h"
#include "vectorengine/gpu/VETexture.h"

class VERenderGroup3D;

/// A layer for the caller's own great-circle lines, which shows while the camera is near enough.
///
/// The controller owns it; main thread.
class VMMDraw final : public Object<"VMMDraw"> {
public:
    /// A line and perhaps a second one. Widths are pixels.
    struct LineStyle {
        enum OutlineMode : int32_t {
            NoOutline,
            Surrounding,  ///< beneath the line, and wider by its own width on either side
            SideBySide,   ///< the two meet in the middle
            OneSide,      ///< the line stays in the middle
        };

        Retained<VETexture> texture{};  ///< null for a plain line
        ColorRGBA color = opaqueWhite;
        float width = 1;
        bool alongLine = true;  ///< else the texture lies flat on the map
        Retained<VETexture> outlineTexture{};
        ColorRGBA outlineColor = opaqueWhite;
        float outlineWidth = 3;
        bool outlineAlongLine = true;
        OutlineMode outlineMode = NoOutline;
    };

    explicit VMMDraw(VERenderGroup3D* group);
    ~VMMDraw() override;

    /// Between two unit vectors; nothing is added where they are equal or opposite. With `caps` a pick finds the line
    /// and reports its name. In the sub-layer it is drawn later, and around that layer's sprites.
    void addLine(const VEVector3& from, const VEVector3& to, const LineStyle& style, BaseObject* name,
                 bool caps = false, bool ownSubLayer = false);
    void removeLine(BaseObject* name);

    /// Fades the layer in or out when the distance passes `maxVisibleDistance`.
    void followCameraDistance(double distance);

    const Retained<VERenderGroup3D> renderGroup;
    double maxVisibleDistance = 1'000'000;  ///< metres

private:
    bool shown_ = false;
};
