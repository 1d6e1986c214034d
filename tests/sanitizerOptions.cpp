// So that tests can ask for more memory than there is: the sanitizers then answer null, as the system does.

extern "C" {
const char* __asan_default_options();
const char* __tsan_default_options();
// The search for leaks guesses where libraries that were loaded later keep their thread's data, and now and then looks
// where nothing is.
const char* __asan_default_options() { return "allocator_may_return_null=1:intercept_tls_get_addr=0"; }
const char* __tsan_default_options() { return "allocator_may_return_null=1"; }

// The software renderer keeps memory until the process ends. Its threads share some without locks, and destroy a lock
// that one of them still holds. A lost display leaves the X library with a lock that it has destroyed.
const char* __lsan_default_suppressions();
const char* __tsan_default_suppressions();
const char* __lsan_default_suppressions() {
    return "leak:swrast_dri.so\n"
           // It drops what it holds when memory is refused in the middle of an operation.
           "leak:libpolyclipping.so\n";
}
const char* __tsan_default_suppressions() {
    return "race:swrast_dri.so\n"
           "mutex:swrast_dri.so\n"
           "mutex:libX11.so\n"
           // The shared queue joins the thread of a download when the next one starts.
           "thread:BaseCurlDownload::startDownload\n"
           // Opening a file locks a database that no other thread knows yet.
           "deadlock:SQLWrapper::openFile\n";
}
}
