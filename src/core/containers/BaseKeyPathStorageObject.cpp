#include "core/containers/BaseKeyPathStorageObject.h"

#include <mutex>

#include "core/containers/BaseArray.h"
#include "core/containers/BaseDictionary.h"

KeyValueSetResult BaseKeyPathStorageObject::setValueForKey(BaseObject* value, BaseString* key) {
    return storedValues(this)->setObjectForKey(value, key);
}

BaseObject* BaseKeyPathStorageObject::valueForKey(BaseString* key) { return storedValues(this)->objectForKey(key); }

BaseTypedArray<BaseString>* BaseKeyPathStorageObject::splitKeyPath(BaseString* path) {
    std::string_view rest = path ? path->view() : std::string_view();
    const char separator = rest.starts_with('/') ? '/' : '.';
    if (separator == '/') rest.remove_prefix(1);
    auto* components = make<BaseTypedArray<BaseString>>();
    for (;;) {
        const std::size_t end = rest.find(separator);
        components->addObject(str(rest.substr(0, end)));
        if (end == std::string_view::npos) return components;
        rest.remove_prefix(end + 1);
    }
}

BaseObject* BaseKeyPathStorageObject::valueForKeyPath(BaseString* path) {
    BaseAutoreleaseInstance pool;
    BaseObject* current = this;
    for (BaseString* component : *splitKeyPath(path)) {
        auto* container = dynamic_cast<BaseKeyPathStorageObject*>(current);
        if (!container) return nullptr;
        current = container->valueForKey(component);
    }
    return pool.keep(current);
}

KeyValueSetResult BaseKeyPathStorageObject::setValueForKeyPath(BaseObject* value, BaseString* path, bool create) {
    BaseAutoreleaseInstance pool;
    return setValueAtPathComponents(value, splitKeyPath(path), 0, create);
}

KeyValueSetResult BaseKeyPathStorageObject::setValueAtPathComponents(BaseObject* value,
                                                                     BaseTypedArray<BaseString>* components,
                                                                     uint32_t index, bool create) {
    BaseString* component = components->objectAtIndex(index);
    if (index + 1 >= components->count()) return setValueForKey(value, component);
    BaseObject* child = valueForKey(component);
    if (!child && create) {
        static std::recursive_mutex making;  // threads that need the same container must not each make one
        const std::lock_guard lock(making);
        child = valueForKey(component);
        if (!child) {
            const bool wantsArray = objectsAreEqual(components->objectAtIndex(index + 1), "0"_S);
            child = wantsArray ? static_cast<BaseObject*>(make<BaseArray>()) : make<BaseDictionary>();
            if (setValueForKey(child, component) == KeyValueSetResult::Invalid) return KeyValueSetResult::Invalid;
        }
    }
    auto* container = dynamic_cast<BaseKeyPathStorageObject*>(child);
    return container ? container->setValueAtPathComponents(value, components, index + 1, create)
                     : KeyValueSetResult::Invalid;
}
