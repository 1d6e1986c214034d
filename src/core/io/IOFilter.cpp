#include "core/io/IOFilter.h"

#include "core/logging/BaseException.h"

bool IOExceptionFilter::test(bool succeeded) {
    if (!succeeded) throwException<IOException>(Dict());
    return true;
}

int64_t IOExceptionFilter::test(int64_t result) {
    if (result < 0) throwException<IOException>(Dict());
    return result;
}
