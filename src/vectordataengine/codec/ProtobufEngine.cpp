/*
 * Holds the registry of message classes and enumerations that the codec looks things up in.
 * Registering a class makes a sample instance, reads its schema into a StructDefinition and
 * publishes that in a hash table, which the definition lookups then search without a lock.
 * Enumerations live in a separate dictionary, under their own names and, once a class with such a
 * field is registered, under the name of class and field too.
 */
#include "vectordataengine/codec/ProtobufEngine.h"

#include <array>
#include <forward_list>
#include <mutex>

#include "core/logging/BaseException.h"
#include "core/objects/BaseObjectWrapper.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/remote/RemoteClass.h"
#include "core/text/Format.h"

/// The definitions under the names of their classes. Readers take no lock: an entry is complete before it is put in
/// front of its chain, where it hides an older one of its name, and none is ever changed or removed.
class ProtobufEngine::DefinitionTable {
public:
    const StructDefinition* find(std::string_view name) const {
        // The acquire pairs with the release in add: whoever sees an entry also sees its
        // definition and its next pointer. The search starts at the newest entry, so the first
        // match is the current one.
        for (const Entry* entry = chains[chainOf(name)].load(std::memory_order_acquire); entry; entry = entry->next)
            if (entry->definition->name->view() == name) return entry->definition.get();
        return nullptr;
    }

    void add(std::unique_ptr<const StructDefinition> definition) {
        // Keeps writers apart, as they share the list across all chains.
        std::lock_guard lock(writing);
        auto& chain = chains[chainOf(definition->name->view())];
        // A forward_list never moves its nodes, so the addresses held by chains and by next stay
        // valid as it grows. The relaxed load is enough because chains change only under this
        // lock.
        entries.push_front({std::move(definition), chain.load(std::memory_order_relaxed)});
        chain.store(&entries.front(), std::memory_order_release);
    }

private:
    struct Entry {
        std::unique_ptr<const StructDefinition> definition;
        const Entry* next;
    };
    static constexpr std::size_t chainCount = 512;

    static std::size_t chainOf(std::string_view name) { return hashBytes(name.data(), name.size()) % chainCount; }

    std::array<std::atomic<const Entry*>, chainCount> chains = {};
    std::forward_list<Entry> entries;
    std::mutex writing;
};

static std::string_view withoutSuffix(BaseString* messageName) {
    const std::string_view name = orEmpty(messageName)->view();
    // Without a "#", find gives npos and the whole name stays; "Road#2" becomes "Road". The view
    // points into the characters of messageName and is good only as long as these are.
    return name.substr(0, name.find('#'));
}

ProtobufEngine::ProtobufEngine() : definitions(std::make_unique<DefinitionTable>()) {}

// Defined here because the unique_ptr can destroy a DefinitionTable only where that class is
// complete.
ProtobufEngine::~ProtobufEngine() = default;

ProtobufEngine* ProtobufEngine::sharedInstance() { return ::sharedInstance<ProtobufEngine>(); }

void ProtobufEngine::registerEnumeration(BaseString* name, const char* declaration) {
    enumerations->setObjectForKey(make<BaseObjectWrapper<SmartEnumBase>>(SmartEnumBase(declaration)), name);
}

void ProtobufEngine::registerMessageSchema(StructDefinition::Factory factory,
                                           StructDefinition::ArrayFactory arrayFactory) {
    // Releases the sample instance and the temporary strings when registration ends; what the
    // definition needs, it retains.
    BaseAutoreleaseInstance pool;
    ProtobufMessage* instance = factory();
    auto definition = std::make_unique<StructDefinition>();
    definition->name = str(instance->getClass().text);
    definition->factory = factory;
    definition->arrayFactory = arrayFactory;
    // Leaves before the enumerations and the table are touched, so a refused class leaves no trace
    // in the registry.
    if (!definition->readSchema(instance)) return;

    // Takes the enumeration known at this moment. One registered later under the same type name
    // does not reach the entry of the field.
    for (const auto& [number, field] : definition->fields)
        if (field.type == protobuf::FieldType::Enum && field.typeName)
            enumerations->setObjectForKey(enumerations->objectForKey(field.typeName),
                                          formatted("%s.%s", definition->name->utf8(), field.name->utf8()));
    // Only the unique_ptr moves, not the definition, so the pointers that its low-number table
    // holds into its own map stay valid.
    definitions->add(std::move(definition));
}

const ProtobufEngine::StructDefinition* ProtobufEngine::findDefinition(BaseString* messageName) const {
    return definitions->find(withoutSuffix(messageName));
}

const ProtobufEngine::StructDefinition& ProtobufEngine::getDefinition(BaseString* messageName) const {
    if (const StructDefinition* definition = findDefinition(messageName)) return *definition;
    throwException(Dict("error"_S, "Unknown message name"_S, "type"_S, str(withoutSuffix(messageName))));
}

const ProtobufEngine::StructDefinition& ProtobufEngine::getDefinition(ProtobufMessage* instance) const {
    // Never destroyed, so references to it last until the process ends. Its null factory is how
    // nonEmptyValue tells it from a registered class.
    static const StructDefinition& withoutFields = *new StructDefinition();
    const StructDefinition* definition = definitions->find(instance->getClass().text);
    return definition ? *definition : withoutFields;
}

SmartEnumBase ProtobufEngine::enumerationForName(BaseString* name) const {
    auto* known = enumerations->objectForKey<BaseObjectWrapper<SmartEnumBase>>(orEmpty(name));
    return known ? known->value : SmartEnumBase("S32");
}

static const RemoteClass<ProtobufEngine> remote{
    {"static ProtobufEngine* sharedInstance()", &ProtobufEngine::sharedInstance, describe::ByReference},
};
