#pragma once

#include <vector>

#include "core/objects/BaseInvocation.h"
#include "graphics/layers/OGLLayer.h"

class OGLImageLayer;
class OGLTextLayer;
class OGLTexture;

/// A picture and perhaps a title that call their targets when tapped. It is highlighted while a finger is on it.
class OGLButtonLayer : public Object<"OGLButtonLayer", OGLLayer> {
public:
    enum LayoutStyle : int32_t {
        ImageOnly,
        TitleOnly,
        TitleAboveImage,
        TitleBelowImage,
        TitleBeforeImage,
        TitleAfterImage
    };

    OGLButtonLayer(const LayerRect& frame, bool withTouchHandler);
    ~OGLButtonLayer() override;

    /// The function is a member function of the target, or takes the target first; then it takes the button. The button
    /// doesn't keep the target alive.
    template <class T, class F>
    void addTarget(T* target, F function) {
        targets_.push_back(makeRetained<BaseInvocation<OGLButtonLayer*>>(target, std::move(function)));
    }
    /// Calls the targets in the order in which they were added.
    void sendActions();

    void setLayoutStyle(LayoutStyle style);
    void setImageTexture(OGLTexture* texture);
    void setImageNamed(BaseString* resourceName);
    OGLImageLayer* imageLayer() const { return imageLayer_; }
    OGLTextLayer* titleLayer();  ///< made on first use
    virtual void setStateCornerRadius(float radius);

    void setCornerRadius(float radius) override;
    void touchBegan(const LayerPoint& point, bool flag) override;
    OGLLayer* touchEnded(const LayerPoint& point, bool flag) override;
    /// The button is hit as a whole.
    OGLLayer* hitTest(const LayerPoint& point) override;
    BaseString* description(uint32_t flags) override;

    // Read at the next layout. Alignments are those of `OGLTextLayer`.
    static constexpr int32_t noOverride = 3;
    int32_t titleAlignment = 1;              ///< of a title without image
    int32_t alignmentOverride = noOverride;  ///< of the title in every style
    double inset = 0;                        ///< around an image that stands alone or before its title

protected:
    void frameDidChange() override { setNeedsLayout(); }
    void updateColors() override;
    void layoutSublayers() override;
    void applyTheme(OGLTheme* theme) override;
    void drawContent(OGLDraw2D* draw) override;

private:
    struct Layout;
    Layout layoutOfStyle();

    const Retained<OGLImageLayer> imageLayer_;
    Retained<OGLTextLayer> titleLayer_;
    LayoutStyle layoutStyle_ = ImageOnly;
    const Retained<OGLStyle> normalStyle_, pressedStyle_, stateBorderStyle_;
    std::vector<Retained<BaseInvocation<OGLButtonLayer*>>> targets_;
    double gutter_;
};
