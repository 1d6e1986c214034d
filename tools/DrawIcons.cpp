// Draws the icons that travel inside the library: draw_icons FOLDER

#include <cstdio>
#include <string>

#include "icons/families.h"

int main(int count, char** arguments) {
    if (count != 2) {
        std::fprintf(stderr, "Usage: draw_icons FOLDER\n");
        return 1;
    }
    for (const auto family :
         {activityIcons, controlIcons, hazardIcons, landmarkIcons, linePatterns, trafficIcons, waypointIcons})
        for (const Icon& icon : family()) {
            const std::string path = std::string(arguments[1]) + "/" + icon.name;
            // The first picture that can't be written ends the run with status 1: icons drawn
            // before it stay in the folder, and neither the rest of its family nor the later
            // families are drawn.
            if (icon.picture.write(path.c_str())) continue;
            std::fprintf(stderr, "Can't write %s\n", path.c_str());
            return 1;
        }
}
