#include "vendramix.h"

#include <set>

#include "core/buildInfo.h"
#include "core/logging/log.h"
#include "core/threads/logExceptions.h"
#include "hostapi/mtLibrary.h"
#include "vectorengine/debug/VectorEngineDebugButtons.h"

namespace {

/// The handles that hosts hold. Belongs to the host's thread, as every call does.
std::set<mtLibrary*> liveHandles;

/// Runs a call of the host in a pool of its own. Nothing that is thrown reaches the host, which may be written in C.
template <class Call>
void serve(Call call) {
    BaseAutoreleaseInstance pool;
    runLoggingExceptions("A call of the host", call);
}

/// The same for a call that needs a handle; one that was never made or is gone has no effect.
template <class Call>
void serve(mtLibrary* library, Call call) {
    serve([&] {
        if (liveHandles.contains(library))
            call();
        else
            logWarning("%p is no map that lives", static_cast<void*>(library));
    });
}

}  // namespace

mtLibrary* mtCreate(void*, void* deviceContext, void* window) {
    mtLibrary* created = nullptr;
    serve([&] {
        created = mtLibrary::create({deviceContext, window});
        if (created) liveHandles.insert(created);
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
    serve(library, [=] {
        liveHandles.erase(library);
        delete library;
    });
}

void mtLogMessage(const char16_t* text) {
    if (isLogged(LogLevel::Info)) serve([=] { logInfo("%S", text); });
}

int32_t mtGetVersion() { return 3; }

const char* mtGetCommit() { return buildCommit; }

void mtEnableVEDebug() { vectorEngineDebugEnabled = true; }
