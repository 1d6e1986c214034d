/*
 * Ties a thread to the life of an object that holds its function: construction starts it,
 * destruction stops it.
 */
#include "core/threads/BaseAsyncLambda.h"

#include "core/objects/BaseAutoreleaseInstance.h"

BaseAsyncLambda* BaseAsyncLambda::runAsync(Call work, bool keepsSelfReference) {
    return make<BaseAsyncLambda>(std::move(work), keepsSelfReference);
}

BaseAsyncLambda::BaseAsyncLambda(Call work, bool keepsSelfReference)
    : BaseThread(keepsSelfReference), work_(std::move(work)) {
    startThread();
}

// Waits for the thread while `work_` still exists, except when the thread itself destroys the
// object.
BaseAsyncLambda::~BaseAsyncLambda() { stopThread(); }
