#pragma once

#include "core/containers/BaseDictionary.h"
#include "server/SampleServer.h"

// The services of what changes by the hour. Their content comes from functions, which run for each request.

/// Answers `GET /weather/TOKEN/find?stations=LSZH-LSGG`, whatever the token is. The function gives a station's "metars"
/// and "tafs", or null for one that the service doesn't know.
void serveStationWeather(SampleServer& server, std::function<BaseDictionary*(const std::string& station)> reportsOf);

/// Answers `GET /WS/advisories/notams/`, with or without a session.
void serveAdvisories(SampleServer& server, std::function<BaseArray*()> activities);
