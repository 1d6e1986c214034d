// The address sanitizer takes what a graphics driver still holds for lost once the driver is unloaded.

extern "C" int dlclose(void*) { return 0; }
