#pragma once

#include "core/text/BaseString.h"
#include "vectorengine/scene/VERenderObjectList.h"

/// One named layer of a scene, which fades as a whole, and whose content outlasts reloads.
///
/// A reload has three steps: touch what is still wanted, call `applyReload`, then add what is new. Its scene owns the
/// group, and it belongs to the thread that draws.
class VERenderGroup : public Object<"VERenderGroup"> {
public:
    static constexpr int32_t highestOrder = 10000;

    const Retained<BaseString> name;
    const int32_t order;  ///< lower ones are drawn first
    const VEFadeMode fadeMode;

    float opacity = 1;          ///< the owner's
    float fade = 1;             ///< moves by itself, in `fadeDirection`
    int32_t fadeDirection = 0;  ///< -1, 1, or 0 when the fade is over
    double fadeDuration = 0;    ///< seconds for the whole way

    /// At 0 the group is neither drawn nor picked.
    float alpha() const { return opacity * fade; }
    /// Starts from nothing.
    void fadeIn(double seconds);
    /// Goes on from where the fade is.
    void fadeOut(double seconds);

    // The three lists that both kinds of group have. What `VERenderObjectList::add` returns, these return too.

    /// Solid meshes; in the world, those that hide what lies behind them.
    virtual VERenderObject* addColorObject(VERenderObject* object) = 0;
    /// In the world, solid meshes that lie on the ground. On the screen, lines by pairs of indices.
    virtual VERenderObject* addOverlayColorObject(VERenderObject* object) = 0;
    /// In the world, textured meshes that lie on the ground. On the screen, line strips.
    virtual VERenderObject* addOverlayTexturedObject(VERenderObject* object) = 0;

    /// The scene calls it once in each frame.
    void advance();
    /// What wasn't touched since the last reload goes, by the fade mode. So does all that has no id.
    void applyReload();

    void sortChangedLists();
    void advanceFades();
    virtual void sweep();
    virtual void dropUntouched();
    virtual bool isEmpty() const;

protected:
    using Order = VERenderObjectList::Order;

    VERenderGroup(BaseString* name, int32_t order, VEFadeMode fadeMode);

    bool fadesIn() const { return fadeMode != VEFadeMode::kNone; }

    std::vector<VERenderObjectList*> lists_;  ///< all of the derived class, which names them when it is made
};
