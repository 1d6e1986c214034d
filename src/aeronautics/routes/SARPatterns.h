#pragma once

#include "aeronautics/routes/SARPatternAbstract.h"

/// Parallel tracks across the pattern's direction, one spacing apart. Begins and ends on the centre line.
class SARPatternLadder final : public Object<"SARPatternLadder", SARPatternAbstract> {
public:
    Type getType() const override { return Ladder; }
    bool areLengthAndWidthTied() const override { return false; }
    int32_t getLegCount() const;

    BaseGeoPoint entryPointFor(const BaseGeoPoint& centre) const override;
    BaseGeoPoint exitPointFor(const BaseGeoPoint& centre) const override;
    int32_t getHandleMask() const override { return 7; }

private:
    void generatePath(Path& path) override;
};

/// A square spiral out of the location: legs of 1, 1, 2, 2, 3, 3 ... spacings, until they span the width.
class SARPatternExpandingSquare final : public Object<"SARPatternExpandingSquare", SARPatternAbstract> {
public:
    SARPatternExpandingSquare() { makeSquare(); }

    Type getType() const override { return ExpandingSquare; }
    double getOvershoot() const override { return getTrackSpacing(); }

private:
    void generatePath(Path& path) override;
};

/// Triangles that fan out around the location, and pass over it again and again.
class SARPatternSectors final : public Object<"SARPatternSectors", SARPatternAbstract> {
public:
    SARPatternSectors() { makeSquare(); }

    Type getType() const override { return Sectors; }
    double getRadius() const { return std::fmin(getLength(), getWidth()) / 2; }
    /// The degrees that each triangle spans.
    double getStepAngle() const { return 180.0 / sectorCount(); }

    double getHandleDistance() const override { return getLength() / 2.4; }
    double getMinimumTrackSpacing() const override { return 500; }

private:
    int32_t sectorCount() const;
    void generatePath(Path& path) override;
};

/// Two straights, joined by half circles that span the width. The length counts over all, and is never below the width.
class SARPatternRaceTrack final : public Object<"SARPatternRaceTrack", SARPatternAbstract> {
public:
    Type getType() const override { return RaceTrack; }
    bool areLengthAndWidthTied() const override { return false; }
    bool trySetLength(double length) override;
    bool trySetWidth(double width) override;

    BaseGeoPoint entryPointFor(const BaseGeoPoint& centre) const override { return cornerOf(centre, getOrientation()); }
    BaseGeoPoint exitPointFor(const BaseGeoPoint& centre) const override {
        return cornerOf(centre, getOrientation() + 180);
    }
    int32_t getHandleMask() const override { return turnsRight() ? 6 : 3; }

private:
    double straightLength() const { return getLength() - getWidth(); }
    BaseGeoPoint cornerOf(const BaseGeoPoint& centre, double bearing) const;
    void generatePath(Path& path) override;
};
