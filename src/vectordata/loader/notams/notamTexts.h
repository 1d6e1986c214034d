#pragma once

#include "vectordataengine/messages/Aero.h"

// NOTAMs, SNOWTAMs and ASHTAMs as a pilot reads them. Times are seconds since 1970 and are shown in UTC. What a message
// lacks is left out. For any thread.

struct BaseGeoPoint;

// The layouts of ICAO

BaseString* icaoNotamText(const Aero::Notam* notam);
BaseString* snowtamText(const Aero::Snowtam* snowtam);
/// To the minute: "4730N00815E".
BaseString* qLinePosition(const BaseGeoPoint& position);
/// Series, number and year: "A0042/26".
BaseString* notamNumberText(const Aero::Notam* notam);
/// "QMRLC"
BaseString* notamCodeText(const Aero::Notam* notam);
/// In the year 4001 for a permanent one, which may also have no end.
uint64_t endOf(const Aero::Notam* notam);

// In plain words

BaseString* plainNotamText(const Aero::Notam* notam);
BaseString* snowtamRunwayText(const Aero::Snowtam* snowtam);
BaseString* ashtamText(const Aero::Ashtam* ashtam);
/// "05-Mar-2026 07:30 Z ", or "PERM".
BaseString* notamDateText(uint64_t time, bool isEstimated = false);
/// A line each for start and end.
BaseString* validityText(uint64_t start, uint64_t end, bool isEstimated);
/// From metres into the unit that the user has chosen for altitudes.
BaseString* altitudeText(double metres);

// Names of values. An unknown value gets the name of the value 0.

enum NameVariant : uint32_t { LongName, ShortCode };
BaseString* enumName(const char* declaration, int32_t value, NameVariant variant);
template <class Enumeration>
BaseString* enumName(Enumeration value, NameVariant variant = LongName) {
    return enumName(declarationOf(value).text, static_cast<int32_t>(value), variant);
}

/// With blanks and punctuation in place of the underscores.
BaseString* enumDisplayName(BaseString* longName);
template <class Enumeration>
requires std::is_enum_v<Enumeration> BaseString* enumDisplayName(Enumeration value) {
    return enumDisplayName(enumName(value));
}
