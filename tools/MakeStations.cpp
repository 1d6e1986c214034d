// make_stations AERODROMES DATABASE: writes the weather stations of the sample region, which are its larger aerodromes.
#include <cstdio>
#include <fstream>
#include <string>

#include "core/geometry/BaseGeoRect.h"
#include "core/geometry/CubicGeoPointT.h"
#include "core/io/BaseFile.h"
#include "core/sql/SQLWrapper.h"

namespace {

constexpr BaseGeoRect sampleRegion{4.5, 43.5, 17, 49.5};

/// Passes over every line that is no such aerodrome. False when the database refuses one.
bool addStation(SQLWrapper* database, const std::string& line) {
    enum Column { Code, Kind, Latitude, Longitude, Elevation, Name };
    BaseAutoreleaseInstance pool;
    auto* columns = str(line)->componentsSeparatedByString("\t"_S);
    const std::string_view kind = columns->stringAtIndex(Kind, ""_S)->view();
    if ((kind != "large" && kind != "medium") || columns->objectAtIndex(Code)->length() != 4) return true;
    const BaseGeoPoint position{columns->doubleAtIndex(Longitude), columns->doubleAtIndex(Latitude)};
    if (!sampleRegion.containsPoint(position)) return true;
    return database->executeQuery("INSERT INTO waypoints VALUES (NULL, ?, ?, ?, ?, ?, ?)"_S,
                                  columns->objectAtIndex(Code), columns->objectAtIndex(Name), kind == "large" ? 2 : 1,
                                  position.toCartesian().toCubic(anyFace).mortonID(), position.longitude,
                                  position.latitude);
}

bool writeStations(SQLWrapper* database, std::istream& aerodromes) {
    bool isWritten = database->executeQuery(
        "CREATE TABLE waypoints (id INTEGER PRIMARY KEY, waypoint_id TEXT, waypoint_name TEXT, weight INTEGER, "
        "waypoint_morton INTEGER, longitude REAL, latitude REAL);"
        "CREATE INDEX waypoints_morton ON waypoints (waypoint_morton);"_S);
    for (std::string line; isWritten && std::getline(aerodromes, line);) isWritten = addStation(database, line);
    return isWritten && aerodromes.eof();
}

}  // namespace

int main(int count, char** arguments) {
    if (count == 3) {
        const BaseAutoreleaseInstance pool;
        std::ifstream aerodromes(arguments[1]);
        BaseString* path = str(arguments[2]);
        BaseFile::deleteFile(path);
        if (SQLWrapper::open(path, SQLMode::ReadWrite,
                             [&](SQLWrapper* made) { return writeStations(made, aerodromes); }))
            return 0;
    }
    std::fputs("The stations can't be written. Usage: make_stations AERODROMES DATABASE\n", stderr);
    return 1;
}
