#pragma once

#include "movingmap/MapSourceAbstract.h"

class BasePackage;

/// A map source whose file is a package of `TileOrbelk` pictures, which it keeps open. Made by `sourceFromPath`.
class MapSourcePackage final : public Object<"MapSourcePackage", MapSourceAbstract> {
public:
    MapSourcePackage();
    ~MapSourcePackage() override;

    BaseString* displayName() override;
    BaseString* uniqueId() override;
    BaseDictionary* metadata() override;
    void close() override;

private:
    bool open() override;
    BaseBuffer* tileData(TileAbstract* tile, BaseString* extension) override;

    Retained<BasePackage> package_;
};
