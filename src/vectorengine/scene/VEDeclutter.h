#pragma once

#include <vector>

#include "core/text/BaseString.h"
#include "vectorengine/data/VEVector.h"

/// The room that a label asks for on the screen, and whether it got it. Its label owns it.
class VEDeclutterElement final : public Object<"VEDeclutterElement"> {
public:
    VEDeclutterElement(float width, float height, int32_t priority, BaseString* text);

    /// Of two labels that are alike in all else, one that is fading out gives way.
    void setLeaving(bool isLeaving);
    /// Moves `alpha` towards hidden or shown. In its first frame a label takes its state at once.
    void advanceAlpha(float step);

    VERect rect;             ///< pixels; the size stays, the corner is set in each frame
    const int32_t priority;  ///< the larger one wins
    bool hidden = false;
    float alpha = -1;  ///< -1 until its first frame
    const Retained<BaseString> text;

private:
    friend class VEDeclutter;

    const uint64_t serial_;
    bool isLeaving_ = false;
    bool isCandidate_ = false;  ///< in this frame
    bool isRanked_ = false;     ///< and in the right place
};

/// Keeps labels from covering each other: each gets its room unless a more important one has taken some of it. That is
/// the one of higher priority, then the narrower, then the one whose text sorts first, then the older. As none of this
/// depends on the camera or on the order of loading, labels don't trade places.
///
/// Belongs to a scene. The ranking is kept from frame to frame, so that only newcomers are sorted.
class VEDeclutter {
public:
    /// Once a frame for each label that lies in the viewport.
    void addCandidate(VEDeclutterElement* element);
    /// Sets `hidden` of this frame's candidates, and begins the next frame.
    void resolve(float viewportWidth, float viewportHeight);

private:
    /// The rectangles that labels have taken, by the cells of a grid that they touch.
    class TakenRoom {
    public:
        void reset(float width, float height);
        /// False when any of it is taken already; to touch along an edge is allowed.
        bool take(const VERect& rect);

    private:
        static constexpr int32_t none = -1;
        struct Entry {
            VERect rect;
            int32_t next;
        };

        int32_t columns_ = 0, rows_ = 0;
        std::vector<int32_t> firstOfCell_;
        std::vector<Entry> entries_;
    };

    static bool comesBefore(const Retained<VEDeclutterElement>& a, const Retained<VEDeclutterElement>& b);
    void updateRanking();

    std::vector<Retained<VEDeclutterElement>> ranking_, newcomers_, merged_;
    TakenRoom takenRoom_;
};
