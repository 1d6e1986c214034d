#include "core/threads/logExceptions.h"

#include <exception>

#include "core/logging/BaseException.h"
#include "core/logging/log.h"

void logCurrentException(const char* who) {
    BaseAutoreleaseInstance pool;
    try {
        throw;
    } catch (const std::exception& exception) {
        logError("%s ended with a standard exception '%s'", who, exception.what());
    } catch (const BaseException& exception) {
        exception.log();
        logError("%s ended with a BaseException", who);
    } catch (const char* text) {
        logError("%s ended with the exception string '%s'", who, text);
    } catch (...) {
        logError("%s ended with an unknown exception", who);
    }
}
