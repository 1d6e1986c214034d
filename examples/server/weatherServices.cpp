/*
 * Adds two routes to the sample server that wrap what a callback gives in a JSON response. Each
 * callback is moved into its route's handler, so it must not refer to anything that the server
 * outlives.
 */
#include "server/weatherServices.h"

#include "server/jsonResponse.h"

void serveStationWeather(SampleServer& server, std::function<BaseDictionary*(const std::string&)> reportsOf) {
    server.serve("/weather/", [reportsOf = std::move(reportsOf)](const HttpServer::Request& request) {
        auto* parts = str(request.path)->componentsSeparatedByString("/find?stations="_S, 2);
        // Without the "/find?stations=" part there is nothing to split.
        if (parts->count() != 2) return HttpServer::Response{.status = 404};
        auto* answer = make<BaseDictionary>();
        for (BaseString* encoded : *parts->lastObject()->componentsSeparatedByString("-"_S)) {
            // Decoded after the split, so that an encoded hyphen stays within its station.
            BaseString* station = encoded->stringByDecodingURL();
            answer->setObjectForKey(reportsOf(std::string(station->view())), station);
        }
        return jsonResponse(answer);
    });
}

void serveAdvisories(SampleServer& server, std::function<BaseArray*()> activities) {
    server.serve("/WS/advisories/notams/", [activities = std::move(activities)](const HttpServer::Request&) {
        return jsonResponse(Dict("result"_S, "ok"_S, "data"_S, Dict("results"_S, activities())));
    });
}
