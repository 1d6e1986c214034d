#include "platform/locale_dates.h"

#include <windows.h>

#include "platform/windows/text.h"

namespace platform {

std::string localeDate(int year, int month, int day, bool longForm) {
    SYSTEMTIME date{};
    date.wYear = static_cast<WORD>(year);
    date.wMonth = static_cast<WORD>(month);
    date.wDay = static_cast<WORD>(day);
    // There and back fills in the day of the week; a date that doesn't exist may come back as another one.
    FILETIME moment;
    if (!SystemTimeToFileTime(&date, &moment) || !FileTimeToSystemTime(&moment, &date) || date.wDay != day) return {};

    wchar_t locale[LOCALE_NAME_MAX_LENGTH], text[255];
    if (!GetSystemDefaultLocaleName(locale, LOCALE_NAME_MAX_LENGTH)) return {};
    const int length = GetDateFormatEx(locale, longForm ? DATE_LONGDATE : DATE_SHORTDATE, &date, nullptr, text,
                                       static_cast<int>(std::size(text)), nullptr);
    return length > 0 ? narrowed(text) : "";
}

}  // namespace platform
