/*
 * Switches the calling thread to the "C" locale and later back, so an object must be destroyed on
 * the thread that made it.
 */
#include "platform/plain_locale.h"

#include <locale.h>

namespace platform {

namespace {

locale_t plain() {
    static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
    return locale;
}

}  // namespace

PlainLocale::PlainLocale() : before_(reinterpret_cast<intptr_t>(uselocale(plain()))) {}

PlainLocale::~PlainLocale() { uselocale(reinterpret_cast<locale_t>(before_)); }

}  // namespace platform
