/*
 * Puts the calling thread into the "C" locale while the object lives, then restores its former
 * locale and mode. The per-thread mode is switched on first, or `setlocale` would change the
 * locale of other threads too.
 */
#include "platform/plain_locale.h"

#include <locale.h>

namespace platform {

PlainLocale::PlainLocale() : before_(_configthreadlocale(_ENABLE_PER_THREAD_LOCALE)) {
    const std::string current = setlocale(LC_ALL, nullptr);
    if (current == "C") return;
    nameBefore_ = current;
    setlocale(LC_ALL, "C");
}

PlainLocale::~PlainLocale() {
    if (!nameBefore_.empty()) setlocale(LC_ALL, nameBefore_.c_str());
    _configthreadlocale(static_cast<int>(before_));
}

}  // namespace platform
