#pragma once

#include <optional>

#include "core/geometry/BaseGeoPoint.h"
#include "core/objects/BaseAutoreleaseInstance.h"
#include "vectorengine/data/VEMatrix4.h"
#include "vectormovingmap/camera/ValueSampler.h"

class VEScene;

/// Looks straight down at the globe, and tells its scene so. It has two poses: the user's, which was asked for last,
/// and the animated one on the screen, which follows at once or by a timed animation. After a gesture it coasts.
///
/// The controller owns it and updates it once a frame, on the main thread. Distances are metres above the ground,
/// rotations the compass direction at the top of the view. A request that is no finite number is ignored.
class VMMCamera final : public Object<"VMMCamera"> {
public:
    /// How one part of the pose coasts: it keeps a share of its speed, which dies away by a power of the time left.
    struct Inertia {
        double speedMultiplier = 0;
        double dampingExponent = 0;
    };
    struct AnimationParameters {
        double duration = 0.5;  ///< seconds, of an animation and of coasting
        double exponent = 1.5;  ///< 1 keeps the speed, more eases in and out
        Inertia location{0.8, 1.6}, rotation{0.7, 1.6}, distance{0.7, 1.6};
    };
    /// For a duration or an exponent.
    static constexpr double useDefault = -1;

    explicit VMMCamera(VEScene* scene);
    ~VMMCamera() override;

    void update();

    const BaseGeoPoint& userLocation() const { return user_.location; }
    double userRotation() const { return user_.rotation; }
    double userDistance() const { return user_.distance; }
    const BaseGeoPoint& animLocation() const { return shown_.location; }
    double animRotation() const { return shown_.rotation; }
    double animDistance() const { return shown_.distance; }
    bool isAnimating() const { return animation_.has_value(); }
    bool isCoasting() const { return inertiaRemaining_ > 0; }
    /// On its way to where an animated request has sent it, or just there. Scripted flights don't count.
    bool followsRequest() const { return followsRequest_; }
    VEVector2 viewportSize() const;

    // Requests. Those with a result tell whether they were taken, which none is during a locked animation.

    bool setDistance(double distance);
    bool setLocation(const BaseGeoPoint& location);
    /// Also during a locked animation. The latitude stays a tenth of a degree from the poles.
    void storeLocation(const BaseGeoPoint& location);
    void storeRotation(double degrees);
    bool setDistanceAnimated(double distance);
    bool setLocationAnimated(const BaseGeoPoint& location);
    bool setRotationAnimated(double degrees);
    bool setMetersPerPixel(double size, bool animated);
    void setMinimumDistance(double distance);
    /// Times and exponents are limited to 0 .. 10, multipliers to 0 .. 1.
    void setAnimationParameters(const AnimationParameters& parameters);
    /// Without the limits.
    AnimationParameters& animationParameters() { return parameters_; }

    /// Neither distance nor latitude is limited. With `force` it replaces a running animation, even a locked one.
    bool animateTo(double distance, const BaseGeoPoint& location, double rotation, double duration, double exponent,
                   bool force, bool lock);
    /// Towards the user's pose, the short way round. Unless forced, an animation that is under way ends first.
    void startAnimation(double duration = useDefault, double exponent = useDefault, bool force = false,
                        bool lock = false);
    /// Ends an animation by showing the user's pose.
    void snapToUserState();
    /// Ends an animation by staying where it has got to.
    void adoptAnimatedState();

    // Gestures. Points are pixels of the view, y upwards; angle and scale count from the gesture's beginning. Where
    // something else changes the view meanwhile, the gesture goes on from there.

    void beginGesture(VEVector2 point);
    bool panTo(VEVector2 point);
    bool rotateBy(double degrees);
    bool pinch(double scale);
    /// A notch of the wheel is 150, and brings the ground nearer by 7.5 %.
    bool zoomBy(double amount);
    void endGesture();

    /// From the camera to the world of the unit sphere.
    static VEMatrix4d cameraMatrix(double distance, const BaseGeoPoint& location, double rotation);

private:
    struct Pose {
        BaseGeoPoint location;
        double rotation = 0;
        double distance = 0;

        bool isFinite() const { return std::isfinite(location.longitude + location.latitude + rotation + distance); }
        bool operator==(const Pose& other) const {
            return location.isEqual(other.location) && rotation == other.rotation && distance == other.distance;
        }
    };
    /// What the user's pose shows in the current viewport.
    struct View {
        Pose pose;
        double metersPerPixel = 0;

        bool operator==(const View&) const = default;
    };
    struct Animation {
        Pose start, target;
        double duration = 0, exponent = 1;
        double elapsed = 0;

        Pose currentPose() const;
    };
    struct Gesture {
        // What the fingers have done since they came down.
        VEVector2 point;
        double angle = 0, scale = 1;
        // What is counted from: the finger, and the view for an angle of 0 and a scale of 1.
        VEVector2 startPoint;
        View start;
        View outcome;  ///< of the last step; the view is another one when something else has changed it
    };
    /// One value that a gesture moves and that goes on moving after it.
    struct Motion {
        ValueSampler sampler;
        double velocity = 0;  ///< per second, at the release
    };
    struct Motions {
        Motion longitude{ValueSampler(ValueSampler::Angle)}, latitude{ValueSampler(ValueSampler::Angle)};
        Motion rotation{ValueSampler(ValueSampler::Angle)}, logDistance{ValueSampler(ValueSampler::Plain)};
    };

    void startRequestedAnimation();
    double limitedDistance(double distance) const;
    void storeDistance(double distance);
    double metersPerPixelAt(double distance) const;
    View view() const;
    void countGestureFromHere();
    /// Where something else has changed the view, the gesture begins anew there, and only what comes then can coast.
    void followOtherChanges();
    template <class Step>
    bool moveWithFingers(Step step);
    void sampleGesture();
    void coast(double seconds);
    void stopTracking();
    void advanceAnimation(double seconds);
    void applyToScene();
    void writeConsoleLines() const;

    const Retained<VEScene> scene_;
    Pose user_, shown_;
    double minDistance_ = 1;  ///< until the loader knows how near this view can go
    AnimationParameters parameters_;

    std::optional<Animation> animation_;
    bool restartPending_ = false;  ///< the user's pose has changed since the animation began
    bool scriptLock_ = false;
    bool followsRequest_ = false;

    Gesture gesture_;
    std::optional<Motions> motions_;  ///< from the beginning of a gesture to the end of its coasting
    double inertiaDuration_ = 0, inertiaRemaining_ = 0;
};
