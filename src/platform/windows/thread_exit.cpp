#include <pthread.h>

#include <new>

// The compiler's runtime frees a thread's `thread_local` memory before it destroys the objects there. So we destroy
// them: the linker sends us what was meant for `__cxa_thread_atexit`.

namespace {

struct Destruction {
    void (*destroy)(void*);
    void* object;
    Destruction* earlier;
};

pthread_key_t newestDestruction;

void destroyNewestFirst(void* newest) {
    for (auto* next = static_cast<Destruction*>(newest); next;) {
        const Destruction destruction = *next;
        delete next;
        pthread_setspecific(newestDestruction, destruction.earlier);
        destruction.destroy(destruction.object);  // which may create further objects
        next = static_cast<Destruction*>(pthread_getspecific(newestDestruction));
    }
}

// Threads clear their keys in the order in which these were made, and the runtime makes its own when it first needs it.
__attribute__((constructor(101))) void makeKeyBeforeTheRuntime() {
    pthread_key_create(&newestDestruction, destroyNewestFirst);
}

}  // namespace

extern "C" int __wrap___cxa_thread_atexit(void (*destroy)(void*), void* object, void*) {
    auto* earlier = static_cast<Destruction*>(pthread_getspecific(newestDestruction));
    return pthread_setspecific(newestDestruction, new Destruction{destroy, object, earlier});
}
