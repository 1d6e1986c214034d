#pragma once

#include "vectordata/loader/tables/VectorDatabaseLoader.h"

/// Loads places, peaks and landmarks, and ranks their labels for the declutter: the larger and the higher win.
class GeoObjectsLoader final : public VectorDatabaseLoader {
public:
    explicit GeoObjectsLoader(VDDatabaseSourceAbstract* source) : VectorDatabaseLoader(source, kGeoObjects) {}

private:
    void pointElementCreated(VectorEngineElementData* element, BaseBuffer* feature, BaseString* className) override;
};
