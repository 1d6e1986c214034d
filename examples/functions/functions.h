/* The example functions for hosts. All but receiveFix belong to the map's thread. */
#ifndef MAP_FUNCTIONS_H
#define MAP_FUNCTIONS_H

#ifdef __cplusplus
extern "C" {
#endif

/* From mtInit to mtDestroy. Latitudes and longitudes are degrees, texts UTF-8. */

void showPlace(double latitude, double longitude, double metresAboveGround);

/* 0 if the file has no route. */
int flyRoute(const char* gpxFile);

/* Keeps the map of a circle on the disk; the name is how the user calls it. */
void keepOffline(const char* name, double latitude, double longitude, double metresAround);
/* 1: all of it is on the disk. Otherwise tiles are missing, and 2: are fetched as soon as the server answers; 3: there
 * is no network; 4: the disk is full. 0: no such area, or the server has never answered on this device. */
int offlineStatus(const char* name);

/* Between mtCreate and mtInit, or the first notices are missed. A notice stays until its end is told or the user closes
 * it; a second one with the same id replaces it. Texts are keys, for translations of the host's own. */
void hearNotices(void (*show)(const char* id, const char* text, const char* detail), void (*remove)(const char* id));
/* Once for each map. `things` is a JSON array with what the map knows about each thing that was tapped. */
void hearTaps(void (*tapped)(double latitude, double longitude, const char* things));

/* Between mtCreate and mtInit. */
void startReceiver(void);
/* On any thread: in degrees, metres and metres a second, with the course over ground. Ignored before startReceiver. */
void receiveFix(double latitude, double longitude, double altitude, double speed, double course);

#ifdef __cplusplus
}
#endif

#endif
