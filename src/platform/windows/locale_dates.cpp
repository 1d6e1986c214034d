#include "platform/locale_dates.h"

#include <windows.h>

#include "platform/windows/text.h"

namespace platform {

std::string localeDate(int year, int month, int day, bool longForm) {
    SYSTEMTIME date{};
    date.wYear = static_cast<WORD>(year);
    date.wMonth = static_cast<WORD>(month);
    date.wDay = static_cast<WORD>(day);
    // There and back fills in the day of the week.
    FILETIME moment;
    if (!SystemTimeToFileTime(&date, &moment) || !FileTimeToSystemTime(&moment, &date)) return {};

    wchar_t text[255];
    const int length = GetDateFormatEx(LOCALE_NAME_SYSTEM_DEFAULT, longForm ? DATE_LONGDATE : DATE_SHORTDATE, &date,
                                       nullptr, text, static_cast<int>(std::size(text)), nullptr);
    return length > 0 ? narrowed(text) : "";
}

}  // namespace platform
