// make_stations AERODROMES DATABASE: writes the weather stations of the sample region, which are its larger aerodromes.
#include <algorithm>
#include <cstdio>
#include <fstream>
#include <string>
#include <vector>

#include "core/geometry/BaseGeoRect.h"
#include "core/geometry/CubicGeoPointT.h"
#include "core/io/BaseFile.h"
#include "core/sql/SQLWrapper.h"

namespace {

constexpr BaseGeoRect sampleRegion{4.5, 43.5, 17, 49.5};

struct Station {
    std::string code, name;
    bool isLarge;
    BaseGeoPoint position;
};

/// Passes over every line that is no larger aerodrome of the region.
std::vector<Station> readStations(std::istream& aerodromes) {
    // Used as indices, so the order must be that of the tab-separated columns. Elevation is not
    // read, but it holds place 4 so that Name gets 5.
    enum Column { Code, Kind, Latitude, Longitude, Elevation, Name };
    std::vector<Station> stations;
    for (std::string line; std::getline(aerodromes, line);) {
        BaseAutoreleaseInstance pool;
        auto* columns = str(line)->componentsSeparatedByString("\t"_S);
        // Copies the text, because the stations outlive the pool of their line. An absent column
        // counts as empty, which the test of the kind then turns away.
        const auto text = [&](Column column) { return std::string(columns->stringAtIndex(column, ""_S)->view()); };
        if ((text(Kind) != "large" && text(Kind) != "medium") || text(Code).size() != 4) continue;
        const BaseGeoPoint position{columns->doubleAtIndex(Longitude), columns->doubleAtIndex(Latitude)};
        if (sampleRegion.containsPoint(position))
            stations.push_back({text(Code), text(Name), text(Kind) == "large", position});
    }
    return stations;
}

/// From afar the chart may leave out an aerodrome so close to another, and its weather sign would stand alone.
bool isCrowded(const Station& station, const std::vector<Station>& all) {
    // A large aerodrome always stays. A medium one is crowded if both differences to another are
    // below their limits: 0.2 degrees east and 0.05 north is too close, 0.2 and 0.15 is not. The
    // station is told from the others by its address, so it must be an element of `all`, not a
    // copy.
    return !station.isLarge && std::ranges::any_of(all, [&](const Station& other) {
        return &other != &station && std::abs(other.position.longitude - station.position.longitude) < 0.25 &&
               std::abs(other.position.latitude - station.position.latitude) < 0.1;
    });
}

bool addStation(SQLWrapper* database, const Station& station) {
    // The statement names no columns, so the values must keep the order of the table. NULL lets
    // SQLite choose the id.
    const auto& [code, name, isLarge, position] = station;
    return database->executeQuery("INSERT INTO waypoints VALUES (NULL, ?, ?, ?, ?, ?, ?)"_S, str(code), str(name),
                                  isLarge ? 2 : 1, position.toCartesian().toCubic(anyFace).mortonID(),
                                  position.longitude, position.latitude);
}

bool writeStations(SQLWrapper* database, std::istream& aerodromes) {
    bool isWritten = database->executeQuery(
        "CREATE TABLE waypoints (id INTEGER PRIMARY KEY, waypoint_id TEXT, waypoint_name TEXT, weight INTEGER, "
        "waypoint_morton INTEGER, longitude REAL, latitude REAL);"
        "CREATE INDEX waypoints_morton ON waypoints (waypoint_morton);"_S);
    // All stations are read before the first is added, since `isCrowded` compares each with the
    // whole list.
    const std::vector<Station> stations = readStations(aerodromes);
    for (const Station& station : stations)
        if (isWritten && !isCrowded(station, stations)) isWritten = addStation(database, station);
    // Reading also stops at an error, and a file that could not be opened never reaches its end,
    // so both count as failures here.
    return isWritten && aerodromes.eof();
}

}  // namespace

int main(int count, char** arguments) {
    if (count == 3) {
        const BaseAutoreleaseInstance pool;
        std::ifstream aerodromes(arguments[1]);
        BaseString* path = str(arguments[2]);
        // A table left from an earlier run would make CREATE TABLE fail.
        BaseFile::deleteFile(path);
        if (SQLWrapper::open(path, SQLMode::ReadWrite,
                             [&](SQLWrapper* made) { return writeStations(made, aerodromes); }))
            return 0;
    }
    std::fputs("The stations can't be written. Usage: make_stations AERODROMES DATABASE\n", stderr);
    return 1;
}
