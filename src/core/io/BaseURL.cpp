#include "core/io/BaseURL.h"

#include <vector>

#include "core/containers/BaseArray.h"
#include "core/objects/Description.h"
#include "core/text/Format.h"
#include "core/text/paths.h"

namespace {

/// A text cut at the first of a mark; without one, all of it stands before.
struct Cut {
    Cut(std::string_view text, char mark)
        : before(text.substr(0, text.find(mark))), isCut(before.size() < text.size()) {
        if (isCut) after = text.substr(before.size() + 1);
    }
    std::string_view before, after;
    bool isCut;
};

}  // namespace

BaseURL* BaseURL::urlWithString(BaseString* text, bool normalize) {
    if (!text) return nullptr;
    auto* url = make<BaseURL>();
    url->setURLString(text);
    if (normalize) url->setPath(normalizedPath(url->getPath()));
    return url;
}

void BaseURL::reset() {
    for (BaseString* key :
         {"scheme"_S, "user"_S, "pass"_S, "host"_S, "port"_S, "pathBase"_S, "pathRelative"_S, "query"_S})
        parts->setObjectForKey(""_S, key);
    parts->setObjectForKey(Array(), "fragment"_S);
}

void BaseURL::setURLString(BaseObject* text) {
    auto* string = cast<BaseString>(text);
    if (!string) return;
    const Cut fragment(string->view(), '#');
    if (fragment.isCut) setFragment(str(fragment.after));
    const Cut query(fragment.before, '?');
    if (query.isCut) setQuery(str(query.after));
    const Cut scheme(query.before, ':');
    if (scheme.isCut) parts->setObjectForKey(scheme.before, "scheme"_S);

    const std::string_view rest = scheme.isCut ? scheme.after : scheme.before;
    if (rest.starts_with("//")) {
        const Cut authority(rest.substr(2), '/');
        setAuthority(str(authority.before));
        setPath(str("/" + std::string(authority.after)));
    } else if (!rest.empty()) {
        setPath(str(rest));
    }
}

void BaseURL::setAuthority(BaseString* text) {
    const Cut login(orEmpty(text)->view(), '@');
    if (login.isCut) {
        const Cut user(login.before, ':');
        parts->setObjectForKey(user.before, "user"_S);
        parts->setObjectForKey(user.isCut ? str(user.after) : nullptr, "pass"_S);
    }
    const Cut host(login.isCut ? login.after : login.before, ':');
    if (host.isCut) parts->setObjectForKey(host.after, "port"_S);
    parts->setObjectForKey(host.before, "host"_S);
}

void BaseURL::setPath(BaseString* path) {
    if (!path) return;
    const std::string_view text = path->view(), name = paths::lastComponent(text),
                           base = text.substr(0, text.size() - name.size());
    parts->setObjectForKey(base.empty() && !text.empty() ? "/" : base, "pathBase"_S);
    parts->setObjectForKey(name, "pathRelative"_S);
}

void BaseURL::setFragment(BaseString* text) {
    if (text) parts->setObjectForKey(text->componentsSeparatedByString("/"_S), "fragment"_S);
}

BaseString* BaseURL::authorityString() {
    InlineTextBuffer text;
    if (!part("user"_S)->isEmpty()) {
        text.appendString(part("user"_S));
        if (!part("pass"_S)->isEmpty()) appendFormat(text, ":%S", part("pass"_S));
        text.append("@");
    }
    text.appendString(part("host"_S));
    if (!part("port"_S)->isEmpty()) appendFormat(text, ":%S", part("port"_S));
    return text.toString();
}

BaseString* BaseURL::absoluteString() {
    InlineTextBuffer text;
    if (!getScheme()->isEmpty()) appendFormat(text, "%S://", getScheme());
    appendFormat(text, "%S%S", authorityString(), getPath());
    if (!part("query"_S)->isEmpty()) appendFormat(text, "?%S", part("query"_S));
    auto* fragment = BaseString::componentsJoinedByString(parts->arrayForKey("fragment"_S), "/"_S);
    if (!fragment->isEmpty()) appendFormat(text, "#%S", fragment);
    return text.toString();
}

BaseString* BaseURL::normalizedPath(BaseString* path) {
    std::vector<std::string_view> kept;
    const std::string_view text = orEmpty(path)->view();
    for (Cut rest(text, '/');; rest = Cut(rest.after, '/')) {
        if (rest.before == "..") {
            if (!kept.empty()) kept.pop_back();
        } else if (!rest.before.empty() && rest.before != ".") {
            kept.push_back(rest.before);
        }
        if (!rest.isCut) break;
    }
    // An absolute path keeps its "/" whatever ".." removes: what follows must not end up in the name of the host.
    std::string result;
    for (std::string_view component : kept) {
        if (!result.empty() || text.starts_with('/')) result += '/';
        result += component;
    }
    return str(result);
}

BaseString* BaseURL::queryStringFromDictionary(BaseDictionary* dictionary) {
    InlineTextBuffer text;
    for (const auto& [key, value] : *orEmpty(dictionary)) {
        if (!text.isEmpty()) text.append("&");
        const auto encoded = [](BaseObject* object) {
            return toString(object, describe::Display)->stringByEncodingURL();
        };
        appendFormat(text, "%S=%S", encoded(key), encoded(value));
    }
    return text.toString();
}

BaseObject* BaseURL::copy(CopyMode) {
    auto* result = make<BaseURL>();
    result->parts->addEntriesFromDictionary(parts);
    return result;
}
