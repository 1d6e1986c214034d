#include "vendramix.h"

#include "core/buildInfo.h"
#include "core/logging/log.h"
#include "core/threads/logExceptions.h"
#include "hostapi/mtLibrary.h"
#include "platform/floating_point.h"
#include "vectorengine/debug/VectorEngineDebugButtons.h"

namespace {

/// The map that lives. Much of the engine exists once, so there is one at a time. Belongs to the host's thread, as
/// every call does.
mtLibrary* livingMap = nullptr;

/// Runs a call of the host in a pool of its own. Nothing that is thrown reaches the host, which may be written in C,
/// and its floating-point settings don't reach the engine.
template <class Call>
void serve(Call call) {
    const platform::DefaultFloatingPoint arithmetic;
    BaseAutoreleaseInstance pool;
    runLoggingExceptions("A call of the host", call);
}

/// The same for a call that needs a handle; one that was never made or is gone has no effect.
template <class Call>
void serve(mtLibrary* library, Call call) {
    serve([&] {
        if (library && library == livingMap)
            call();
        else
            logWarning("%p is no map that lives", static_cast<void*>(library));
    });
}

}  // namespace

mtLibrary* mtCreate(void*, void* deviceContext, void* window) {
    mtLibrary* created = nullptr;
    serve([&] {
        if (livingMap) return logError("There is a map already. It must be destroyed before the next is created.");
        created = livingMap = mtLibrary::create({deviceContext, window});
    });
    return created;
}

void mtInit(mtLibrary* library) {
    serve(library, [=] { library->Init(); });
}

void mtUpdate(mtLibrary* library) {
    serve(library, [=] { library->update(); });
}

void mtResize(mtLibrary* library, int32_t x, int32_t y, int32_t width, int32_t height) {
    serve(library, [=] { library->resize(x, y, width, height); });
}

void mtHandleWndMsg(mtLibrary* library, uint32_t message, uint64_t wParam, int64_t lParam) {
    serve(library, [=] { library->handleWindowMessage(message, wParam, lParam); });
}

void mtDestroy(mtLibrary* library) {
    serve(library, [=] { delete std::exchange(livingMap, nullptr); });
}

void mtLogMessage(const char16_t* text) {
    if (isLogged(LogLevel::Info)) serve([=] { logInfo("%S", text); });
}

int32_t mtGetVersion() { return 3; }

const char* mtGetCommit() { return buildCommit; }

void mtEnableVEDebug() { vectorEngineDebugEnabled = true; }
