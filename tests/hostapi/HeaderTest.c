/* Hosts may be written in C, so the header must be valid there. */
#include <vendramix.h>

_Static_assert(sizeof(mtGetVersion()) == 4, "the version is a 32-bit number");
