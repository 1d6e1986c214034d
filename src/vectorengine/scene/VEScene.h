#pragma once

#include "vectorengine/gpu/VEFrame.h"
#include "vectorengine/gpu/VEShaders.h"
#include "vectorengine/scene/VERenderGroup2D.h"
#include "vectorengine/scene/VERenderGroup3D.h"
#include "vectorengine/scene/VEUniversalVB.h"

class VE2DIMStyledPolygon;
class VE2DIMStyledPolyline;
class VERenderer;

/// All that is drawn in one frame, and the camera that it is drawn with: first the groups of the world, then what the
/// 2D functions were asked for since the last frame, then the groups of the screen.
///
/// Belongs to the thread that draws. Screen points are pixels from the viewport's lower left corner.
class VEScene final : public Object<"VEScene"> {
public:
    VEScene();

    // Groups. Each list begins with the group "__default", which can't be removed.

    /// Null when there is none of that name, unless it is to be created. Of equal orders the older is drawn first.
    VERenderGroup3D* getRenderGroup3D(BaseString* name, bool creates = false, int32_t order = 0,
                                      VEFadeMode fadeMode = VEFadeMode::kNone);
    VERenderGroup2D* getRenderGroup2D(BaseString* name, bool creates = false, int32_t order = 0,
                                      VEFadeMode fadeMode = VEFadeMode::kNone);
    VERenderGroup3D* defaultRenderGroup3D() const { return renderGroups3D_.front(); }
    VERenderGroup2D* defaultRenderGroup2D() const { return renderGroups2D_.front(); }
    void removeRenderGroup3D(VERenderGroup3D* group);
    void removeRenderGroup2D(VERenderGroup2D* group);
    std::span<const Retained<VERenderGroup3D>> renderGroups3D() const { return renderGroups3D_; }
    std::span<const Retained<VERenderGroup2D>> renderGroups2D() const { return renderGroups2D_; }

    // The camera. Lengths are those of the world, where the globe's radius is 1.

    static constexpr double fieldOfView = 60;  ///< degrees, across the viewport's shorter side

    /// In pixels of the framebuffer.
    void setViewport(const VERect& viewport);
    /// From the camera, which looks down its z axis, to the world.
    void setCameraMatrix(const VEMatrix4d& matrix);
    void setNearFar(double nearDistance, double farDistance);
    /// Widths in pixels come out right at that distance from the camera. Returns the size of a pixel there.
    float setPixelSizeAtDistance(double distance);
    /// Between these distances along the view, sprites and labels fade away. Call it after `setNearFar`.
    void setFadeDepths(double startDistance, double endDistance);

    const VERect& viewport() const { return viewport_; }
    const VEMatrix4d& cameraMatrix() const { return cameraMatrix_; }
    const VEMatrix4d& cameraProjectionMatrix() const { return cameraProjectionMatrix_; }
    VEVector3d eye() const { return cameraMatrix_.column(3); }
    float pixelSize() const { return pixelSize_; }

    /// From the eye to where the point lies on the near plane; by another camera matrix if one is given.
    VEVector3d screenRayDirection(const VEVector2& point, const VEMatrix4d* camera = nullptr) const;
    /// What lies under the point, by the order of the groups and not by distance.
    BaseTypedArray<VERaycastResult>* pick(const VEVector2& point) const;

    VEVector3 focusPoint;            ///< below the camera, on the unit sphere: hills are lit as on flat land there
    float terrainAltitude = 1000;    ///< metres, for terrain awareness, which is not drawn while it is NaN
    float minPatternPixels = 0;      ///< a styled polygon with a shorter outline is not drawn
    float minOutlineIconPixels = 0;  ///< one with no longer an outline has no icons along it
    float animationSpeed = 1;        ///< cycles a second of moving line patterns
    /// For the groups of the screen, in place of pixels.
    std::optional<VEMatrix4> custom2DProjection;

    // Drawing

    /// Into the window unless a renderer is given. Without a colour, it draws over what is there.
    void render(VERenderer* renderer = nullptr, BaseColor* clearColor = nullptr);
    /// Of the last frame.
    const VEFrameCounters& counters() const { return counters_; }
    /// For label batches, during a frame. A label outside of the viewport is hidden at once.
    void addDeclutterCandidate(VEDeclutterElement* element);

    // A styled polygon that is in the old and in the new data passes from one object to the other without a fade.

    static void clearNewDataIDs();
    /// An array of numbers, and a dictionary of such arrays; either may be null.
    static void registerNewDataIDs(BaseArray* identifiers, BaseDictionary* relatedIdentifiers);
    /// After a reload was applied.
    void updateHandOverIDs() const;

    // For all scenes; ignored off the thread that draws. See `VEShaders` for the first three.

    static void setHillShading(float max, float mid, float min) { VEShaders::setHillShading(max, mid, min); }
    static void setHeightColorTable(std::span<const VEShaders::HeightColor> entries) {
        VEShaders::setHeightColorTable(entries);
    }
    static void setTerrainAwarenessColors(const std::array<ColorRGBA, 3>& colors, float tolerance) {
        VEShaders::setTerrainAwarenessColors(colors, tolerance);
    }
    /// A smaller sprite is hit as if it had that many pixels each way; 32 at first.
    static void setMinimumHitSize(float pixels);

    // Drawing in 2D, for the next frame only. Pushes and pops come in pairs. A null colour is white.

    void pushTransform2D(float x, float y);
    /// Moves by x and y what was turned counter-clockwise about the pivot.
    void pushRotatedTransform2D(float x, float y, float degrees, float pivotX, float pivotY);
    void popTransform2D() { immediateBuffer->popTransform(); }
    void reapplyTransform2D() { immediateBuffer->reapplyTransform(); }
    void pushClipRect2D(const VERect& rect) { immediateBuffer->pushClipRect(rect); }
    void popClipRect2D(const VERect& rect) { immediateBuffer->popClipRect(rect); }

    void fillRect2D(const VERect& rect, BaseColor* color);
    void fillPolygon2D(std::span<const VEVector2> points, BaseColor* color);
    void drawLine2D(const VEVector2& from, const VEVector2& to, BaseColor* color, float width);
    void drawPolyline2D(std::span<const VEVector2> points, BaseColor* color, float width);
    /// In its own fill colour unless another is given.
    void drawStyledPolygon2D(VE2DIMStyledPolygon* polygon, BaseColor* fillColor = nullptr);
    void drawStyledPolyline2D(VE2DIMStyledPolyline* polyline);
    /// From the left end of the baseline. Without an outline colour there is no outline.
    void drawText2D(const VEVector2& position, std::string_view text, VEFont* font, BaseColor* color, float scale = 1,
                    BaseColor* outlineColor = nullptr);
    /// Shows the texture up to `vExtent` of its height.
    void drawImage2D(const VERect& rect, VETexture* texture, bool flips, BaseColor* color, float vExtent = 1);

    const Retained<VEUniversalVB> immediateBuffer = makeRetained<VEUniversalVB>();

private:
    class Frame;

    void updateProjection();
    VEAnchorProjection anchorProjection() const;

    VERect viewport_{0, 0, 512, 512};
    double nearDistance_ = 1, farDistance_ = 10000;
    double nearPlaneWidth_ = 0, nearPlaneHeight_ = 0;
    VEMatrix4d cameraMatrix_ = VEMatrix4d::fromAxes({1, 0, 0}, {0, 0, -1}, {0, 1, 0}, {0, 0, 0});
    VEMatrix4d viewMatrix_, projectionMatrix_, cameraProjectionMatrix_;
    float pixelSize_ = 0.01f;
    VEVector2 fadeDepths_{1, 1};

    std::vector<Retained<VERenderGroup3D>> renderGroups3D_;
    std::vector<Retained<VERenderGroup2D>> renderGroups2D_;
    VEDeclutter declutter_;
    VEFrameCounters counters_;
};
