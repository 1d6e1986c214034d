#pragma once

#include <functional>
#include <initializer_list>
#include <vector>

#include "core/values/SmartEnum.h"
#include "vectordata/filters/NewestValue.h"

class ProtobufMessage;

/// What the features of one message class must meet to be shown. Never changes once its filter has published it.
class FeatureRules final : public Object<"FeatureRules"> {
public:
    /// Until something is required, every feature passes.
    explicit FeatureRules(BaseString* messageClass = nullptr) : messageClass_(messageClass) {}

    /// The test takes a message of the class, and looks at none but the named fields.
    template <class Message, class Test>
    void require(std::initializer_list<BaseString*> fieldNames, Test test) {
        add(fieldNames, [test](ProtobufMessage* message) { return test(*static_cast<Message*>(message)); });
    }
    /// Requires a "type" whose bit is set. A mask with all named types also accepts types without a name. Types above
    /// 31 always pass.
    template <class Message>
    void requireTypeIn(uint32_t mask) {
        const uint32_t known = maskOfNamedValues(declarationOf(decltype(Message::type)()).text), shown = mask & known;
        if (shown == known) return;
        require<Message>({"type"_S}, [shown](const Message& message) {
            const auto type = static_cast<uint32_t>(message.type);
            return type > 31 || (shown >> type & 1) != 0;
        });
    }
    void rejectAll();

    /// Features of other classes pass.
    bool accepts(ProtobufMessage* message) const;
    /// The same for an encoded feature, of which only the fields are decoded that the tests look at.
    bool acceptsFeature(BaseBuffer* encoded, BaseString* featureClass) const;

private:
    using Predicate = std::function<bool(ProtobufMessage*)>;

    void add(std::initializer_list<BaseString*> fieldNames, Predicate predicate);
    static uint32_t maskOfNamedValues(const char* enumeration);

    const Retained<BaseString> messageClass_;
    std::vector<Predicate> predicates_;
    const Retained<BaseArray> fieldNames_ = makeRetained<BaseArray>();
    Retained<BaseBuffer> fieldMask_;
};

/// Decides by the user's settings which features a loader keeps, and posts a notification of its own, with itself as
/// the sender, when these change.
///
/// Its loader owns it. It follows the settings on the thread that changes them; any thread may ask it.
class VDFeatureFilter : public BaseObject {
public:
    /// Features of a class that the filter doesn't know pass.
    bool accepts(ProtobufMessage* message) { return rules_.get()->accepts(message); }
    /// The current rules, for a loader that has many features to test.
    FeatureRules* rules() { return retainAutorelease(rules_.get().get()); }

protected:
    VDFeatureFilter();

    /// Calls `settingsChanged` now and after each change of one of the keys. Last in the constructor of a final class.
    void observeSettings(std::initializer_list<BaseString*> keys);
    virtual void settingsChanged() = 0;
    void publishRules(const std::function<FeatureRules*()>& readRules);

    /// In metres, from `setting::shortestRunway`; 0 when any length is accepted.
    static float shortestWantedRunway();

private:
    void configurationChanged(BaseString*, BaseObject*, int) override { settingsChanged(); }

    NewestValue<Retained<FeatureRules>> rules_;
};
