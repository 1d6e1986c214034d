/*
 * Supplies a steady count of seconds for measuring intervals, from a system function looked up
 * once, and splits a moment into the calendar fields of the user's time zone.
 */
#include "platform/clock.h"

#include <windows.h>

namespace platform {

namespace {

using ReadClock = void WINAPI(PULONGLONG);

/// The precise clock came with Windows 10; the older one advances in steps of up to 16 ms.
ReadClock* unbiasedClock() {
    // Looked up at run time, since a direct import would keep the program from starting on systems
    // without the function.
    const HMODULE kernel = GetModuleHandleW(L"kernelbase.dll");
    void* precise =
        kernel ? reinterpret_cast<void*>(GetProcAddress(kernel, "QueryUnbiasedInterruptTimePrecise")) : nullptr;
    return precise ? reinterpret_cast<ReadClock*>(precise)
                   : [](PULONGLONG ticks) WINAPI { QueryUnbiasedInterruptTime(ticks); };
}

}  // namespace

double monotonicSeconds() {
    static ReadClock* const readClock = unbiasedClock();
    ULONGLONG hundredNanoseconds = 0;
    readClock(&hundredNanoseconds);
    // Ticks of 100 ns, so 25'000'000 of them give 2.5. Time the machine spends asleep isn't in the
    // count.
    return static_cast<double>(hundredNanoseconds) * 1e-7;
}

std::tm localTime(int64_t seconds) {
    constexpr int64_t from1601To1970 = 11'644'473'600;
    const ULARGE_INTEGER ticks{.QuadPart = static_cast<ULONGLONG>((seconds + from1601To1970) * 10'000'000)};
    const FILETIME moment{ticks.LowPart, ticks.HighPart};
    SYSTEMTIME universal, local;
    std::tm fields{};
    // On failure all fields stay 0, even the day of the month, which no real date has.
    if (!FileTimeToSystemTime(&moment, &universal) || !SystemTimeToTzSpecificLocalTime(nullptr, &universal, &local))
        return fields;

    fields.tm_year = local.wYear - 1900;
    fields.tm_mon = local.wMonth - 1;
    fields.tm_mday = local.wDay;
    fields.tm_hour = local.wHour;
    fields.tm_min = local.wMinute;
    fields.tm_sec = local.wSecond;
    fields.tm_wday = local.wDayOfWeek;
    constexpr int daysBeforeMonth[] = {0, 31, 59, 90, 120, 151, 181, 212, 243, 273, 304, 334};
    const bool leapYear = (local.wYear % 4 == 0 && local.wYear % 100 != 0) || local.wYear % 400 == 0;
    // 1 March 2024 gives 59 + 1 - 1 + 1 = 60, the same day in 2023 gives 59.
    fields.tm_yday = daysBeforeMonth[fields.tm_mon] + local.wDay - 1 + (leapYear && local.wMonth > 2);
    fields.tm_isdst = -1;
    return fields;
}

}  // namespace platform
