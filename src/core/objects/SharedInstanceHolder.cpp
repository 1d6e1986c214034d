#include "core/objects/SharedInstanceHolder.h"

#include <cstdio>
#include <cstring>

const char* const compileOptions =
    "CplOptCkStr21130000001000\"Free/z/zlib.h\"\"Free/dns_sd/dns_sd.h\"\"Free/sqlite3/sqlite3.h\""
    "\"Free/curl/include/curl/curl.h\"ZUN_FREETYPE_HEADER\"Free/curl/include/curl/curl.h\"\"Free/png/png.h\""
    "\"Free/jpeg/jpeglib.h\"\"Free/clipper/clipper.hpp\"\"Free/utf8proc/utf8proc.h\"\"Free/TinyXML2/tinyxml2.h\"";

void checkCompileOptions(const char* options) {
    if (std::strcmp(options, compileOptions) == 0) return;
    std::fprintf(stderr,
                 "Some compilation switches do not match between the different libraries!\n"
                 "Compare those two strings:\n%s\n%s\n\n",
                 compileOptions, options);
}

SharedInstanceHolder::SharedInstanceHolder(Factory factory) : factory_(factory) { checkCompileOptions(compileOptions); }

BaseObject* SharedInstanceHolder::getInstance() {
    std::lock_guard lock(creation_);
    if (BaseObject* known = instance_.load(std::memory_order_acquire)) return known;
    BaseAutoreleaseInstance pool;
    BaseObject* made = factory_();
    instance_.store(made, std::memory_order_release);
    pool.removeObject(made);  // the factory's reference is the holder's now, also where a pool had it
    return made;
}

void SharedInstanceHolder::setInstance(BaseObject* object) {
    std::unique_lock lock(creation_);
    BaseObject* previous = instance_.exchange(retain(object), std::memory_order_acq_rel);
    lock.unlock();
    release(previous);
}
