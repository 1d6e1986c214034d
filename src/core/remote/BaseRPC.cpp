#include "core/remote/BaseRPC.h"

#include "core/formats/JSONParser.h"
#include "core/logging/log.h"
#include "core/objects/BaseNull.h"
#include "core/objects/SharedInstanceHolder.h"
#include "core/text/characters.h"
#include "core/threads/BaseThread.h"

std::vector<rpc::ClassInfo>& rpc::registeredClasses() {
    static auto& classes = *new std::vector<ClassInfo>();
    return classes;
}

namespace {

/// The name before the opening bracket; a constructor is called "new Class".
std::string calledName(std::string_view declaration) {
    const std::size_t end = declaration.find('(');
    std::size_t start = end;
    while (start > 0 && characters::isWord(declaration[start - 1])) --start;
    const std::string name(declaration.substr(start, end - start));
    return rpc::isConstructor(declaration) ? "new " + name : name;
}

struct MethodName {
    std::string_view className;  ///< empty when the caller names none
    std::string_view name;
};

MethodName splitMethodName(std::string_view text) {
    const auto wordLength = [](auto begin, auto end) {
        return static_cast<std::size_t>(std::find_if_not(begin, end, characters::isWord) - begin);
    };
    for (std::size_t i = text.find("::"); i != std::string_view::npos; i = text.find("::", i + 1)) {
        const std::string_view before = text.substr(0, i), after = text.substr(i + 2);
        const std::size_t classLength = wordLength(before.rbegin(), before.rend());
        const std::size_t nameLength = wordLength(after.begin(), after.end());
        if (classLength && nameLength) return {before.substr(i - classLength), after.substr(0, nameLength)};
    }
    return {{}, text};
}

BaseArray* parseArguments(BaseString* text) {
    if (BaseString::getLength(text) == 0) return make<BaseArray>();
    BaseObject* parsed = JSONParser::parseJSON(text, true);
    if (BaseArray* array = castToBaseArray(parsed)) return array;
    return parsed ? Array(parsed) : nullptr;
}

}  // namespace

BaseRPC* BaseRPC::sharedInstance() { return ::sharedInstance<BaseRPC>(); }

BaseRPC::BaseRPC() {
    for (const rpc::ClassInfo& owner : rpc::registeredClasses())
        for (const RemoteMethod& method : owner.methods)
            methods_[calledName(method.declaration)].emplace_back(owner, method);
}

BaseRPC::Method::Method(const rpc::ClassInfo& owner, const RemoteMethod& method)
    : owner(owner), method(method), isStatic(rpc::isStatic(method.declaration)) {
    rpc::forEachParameter(method.declaration, [&](std::string_view parameter) {
        ++maxArguments;
        if (const std::size_t equals = parameter.find('='); equals != std::string_view::npos)
            defaults.push_back(parameter.substr(equals + 1));
        else
            ++minArguments;
    });
}

BaseString* BaseRPC::callRPC(BaseString* target, BaseString* method, BaseString* arguments) {
    BaseAutoreleaseInstance pool;
    BaseObject* targetObject = JSONParser::parseJSON(target, true);
    if (targetObject == BaseNull::sharedInstance()) targetObject = nullptr;
    BaseArray* argumentArray = parseArguments(arguments);
    if (!argumentArray) {
        logError("Malformed arguments");  // which may hold a password
        return pool.keep(formatted("ERROR: Malformed arguments '%S'", arguments));
    }
    return pool.keep(sharedInstance()->call(targetObject, method ? method->view() : "", argumentArray));
}

BaseString* BaseRPC::call(BaseObject* target, std::string_view method, BaseArray* arguments) const {
    const auto [className, name] = splitMethodName(method);
    const auto found = methods_.find(std::string(name));
    if (found == methods_.end()) return returnsError(formatted("Method '%S' not found", name));

    const std::vector<Method>& candidates = found->second;
    BaseString* fault = nullptr;
    for (const Method& candidate : candidates) {
        fault = candidate.fault(className, target, arguments->count());
        if (!fault) return candidate.call(target, arguments);
    }
    if (candidates.size() == 1) return returnsError(fault);
    return returnsError(
        formatted("No matching method '%S' out of %u candidates", name, static_cast<uint32_t>(candidates.size())));
}

BaseString* BaseRPC::Method::fault(std::string_view className, BaseObject* target, uint32_t argumentCount) const {
    const std::string_view declaration = method.declaration;
    if (!className.empty() && className != owner.name)
        return formatted("Method '%S' belongs to %S class, not %S", declaration, owner.name, className);
    if (target && !owner.isInstance(target))
        return formatted("Object reference is not the correct type: expected %S, got %s (%s)", owner.name,
                         target->getClass(), typeid(*target).name());
    if (!target && !isStatic) return formatted("Method '%S' is not static and requires an object", declaration);
    if (argumentCount >= minArguments && argumentCount <= maxArguments) return nullptr;
    if (minArguments == maxArguments)
        return formatted("Method '%S' called with %u argument instead of %u", declaration, argumentCount, minArguments);
    return formatted("Method '%S' called with %u argument instead of between %u to %u", declaration, argumentCount,
                     minArguments, maxArguments);
}

BaseString* BaseRPC::Method::call(BaseObject* target, BaseArray* arguments) const {
    std::vector<BaseObject*> values;
    if (!isStatic) values.push_back(target);
    for (BaseObject* argument : *arguments) values.push_back(retainAutorelease(argument));
    for (uint32_t i = arguments->count(); i < maxArguments; ++i)
        values.push_back(JSONParser::parseJSON(str(defaults[i - minArguments]), true));
    try {
        return toString(method.callback(values), method.flags | describe::JSON | describe::Compact);
    } catch (const BaseThread::ThreadCancelException&) {
        throw;
    } catch (const BaseException& exception) {
        exception.log();
        return formatted("ERROR: %S", exception.getDescription());
    } catch (...) {
        return "ERROR: Unknown exception thrown during RPC call"_S;
    }
}

BaseString* BaseRPC::returnsError(BaseString* message) {
    logError("%S", message);
    return formatted("ERROR: %S", message);
}
