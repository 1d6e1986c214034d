#pragma once

#include "core/containers/BaseDictionary.h"
#include "core/text/Format.h"

/// Texts for users, found by a key that is itself the text, or the format, where no translation exists.
class BaseLocalizationManager final : public Object<"BaseLocalizationManager"> {
public:
    static BaseLocalizationManager* sharedInstance();

    /// The key itself, with a line in the log, where it has no translation.
    BaseString* getTxtForKey(BaseString* key);

private:
    const Retained<BaseTypedDictionary<BaseString>> translations_ = makeRetained<BaseTypedDictionary<BaseString>>();
};

BaseString* localizedText(BaseString* key);
/// The text for a count: "kItems[0]" stands for one, "kItems[1]" for any other number.
BaseString* localizedIndexedText(BaseString* key, uint32_t count);

/// Formats with the translated format if it has the conversions of the default one, else with that:
/// `formatWithLocalizedFormat("kRemaining%d", localizedText("kRemaining%d"_S), 5)`.
template <class... A>
BaseString* formatWithLocalizedFormat(Format<std::type_identity_t<A>...> defaultFormat, BaseString* translatedFormat,
                                      const A&... arguments) {
    const std::string_view translated = orEmpty(translatedFormat)->view();
    const bool hasSameConversions =
        BaseString::formatSignature(translated)->isEqual(BaseString::formatSignature(defaultFormat.text));
    return formattedAtRunTime(hasSameConversions ? translated : defaultFormat.text, arguments...);
}
