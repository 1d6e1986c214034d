#pragma once

#include "core/geometry/BasePolygonT.h"

/// The ring that a feature's attribute such as "zone_polygon" holds: Base64 of scrambled records of 17 bytes, each with
/// a longitude and a latitude behind its first byte. Null for any other text.
BasePolygonT<BaseGeoPoint>* polygonFromEncodedText(BaseString* text);
