#pragma once

#include <string>

#include "core/containers/BaseDictionary.h"

/// An invented METAR and TAF of that time, both with the remark "SAMPLE NOT FOR NAVIGATION". Null for a station outside
/// the countries of the Alps.
BaseDictionary* sampleReports(const std::string& station, double now);

/// Invented activities in the Alps, whose messages begin with "SAMPLE": most going on at that time, some soon after.
BaseArray* sampleActivities(double now);
