#pragma once

namespace platform {

/// A library that is found by name when the program runs, in the folders of the system and, on Windows, of the
/// program; never in the current folder. It is unloaded with the object.
class DynamicLibrary {
public:
    /// `name` is a bare file name such as "libdns_sd.so.1": one with a folder isn't loaded.
    explicit DynamicLibrary(const char* name);
    ~DynamicLibrary();
    DynamicLibrary(const DynamicLibrary&) = delete;
    DynamicLibrary& operator=(const DynamicLibrary&) = delete;

    bool isLoaded() const { return handle; }
    const void* address() const { return handle; }  ///< for logs; null when it isn't loaded

    /// Null when the library isn't loaded or has no such function.
    template <class Function>
    Function* function(const char* name) const {
        return reinterpret_cast<Function*>(symbol(name));
    }

private:
    void* symbol(const char* name) const;

    void* handle = nullptr;
};

/// The library that finds services on the local network, as this system names it.
extern const char* const serviceDiscoveryLibrary;

}  // namespace platform
