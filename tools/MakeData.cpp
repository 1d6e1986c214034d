// make_data DATA FOLDER: makes the map's databases in FOLDER, from resources/data and from Debian's packages.

#include <cstdio>

#include "core/logging/BaseException.h"
#include "core/logging/DebugManager.h"
#include "datamaker/databases.h"
#include "datamaker/forEachInParallel.h"

namespace {

struct Database {
    const char* file;
    void (*write)(const Sources& sources, const std::string& path);
};

/// Side by side; within one, in turn.
const std::vector<Database> jobs[] = {
    {{"layer_0.vtdb", writeBaseMap}, {"layer_6.vtdb", writeSatellitePicture}},
    {{"layer_5.vtdb", writeTerrain}},
    {{"vmap0_borders.vtdb", writeBorders}},
    {{"waypoints.vtdb", writeWaypoints}},
    {{"mora.vtdb", writeOffRouteAltitudes}},
    {{"layer_7.vtdb", writeTowns}},
    {{"airspaces.vtdb", writeAirspaces}},
};

// Each list of the table is one piece of parallel work, so a database that needs another one
// finished belongs behind it in the same list. Names are printed in the order of completion, not
// of the table.
void writeAll(const Sources& sources, const std::string& folder) {
    std::printf("Making the map's data:");
    std::fflush(stdout);
    forEachInParallel(std::size(jobs), [&](std::size_t i) {
        for (const auto& [file, write] : jobs[i]) {
            write(sources, folder + "/" + file);
            std::printf(" %s", file);
            // No newline follows until the end, so without the flush a buffered output would hold
            // the names back.
            std::fflush(stdout);
        }
    });
    std::printf("\n");
}

}  // namespace

// Ends with 2 for a wrong call, 1 for an exception and 0 once `writeAll` returns.
int main(int count, char** arguments) {
    if (count != 3) {
        std::fprintf(stderr, "Usage: make_data DATA FOLDER\n");
        return 2;
    }
    BaseAutoreleaseInstance pool;
    DebugManager::create("stdout|error");
    try {
        writeAll({arguments[1]}, arguments[2]);
        return 0;
    } catch (const std::exception& error) {
        // The line of progress may still be open here, so the message starts with a newline.
        std::fprintf(stderr, "\n%s\n", error.what());
    } catch (const BaseException& exception) {
        std::fprintf(stderr, "\n%s\n", exception.getDescription()->utf8());
    }
    return 1;
}
