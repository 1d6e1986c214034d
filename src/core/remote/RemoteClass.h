#pragma once

#include <functional>
#include <initializer_list>
#include <span>
#include <utility>
#include <vector>

#include "core/containers/BaseDictionary.h"
#include "core/logging/BaseException.h"
#include "core/objects/Description.h"
#include "core/values/BaseNumber.h"

namespace rpc {

/// Calls back with each parameter of a declaration such as "bool start(bool storeAsDefault=false)".
template <class F>
constexpr void forEachParameter(std::string_view declaration, F callback) {
    const std::size_t open = declaration.find('('), close = declaration.rfind(')');
    const std::string_view text = declaration.substr(open + 1, close - open - 1);
    std::size_t start = 0;
    int depth = 0;
    for (std::size_t i = 0; i <= text.size(); ++i) {
        const char c = i < text.size() ? text[i] : ',';
        if (c == '<' || c == '[' || c == '{') ++depth;
        if (c == '>' || c == ']' || c == '}') --depth;
        if (c != ',' || depth > 0) continue;
        const std::string_view parameter = text.substr(start, i - start);
        if (parameter.find_first_not_of(' ') != std::string_view::npos) callback(parameter);
        start = i + 1;
    }
}

/// A declaration without a type in front is a constructor's.
constexpr bool isConstructor(std::string_view declaration) {
    return declaration.substr(0, declaration.find('(')).find(' ') == std::string_view::npos;
}
constexpr bool isStatic(std::string_view declaration) {
    return declaration.starts_with("static ") || isConstructor(declaration);
}

/// Any function as one that takes the target first.
template <class F>
auto asFunction(F function) {
    return std::function(std::move(function));
}
template <class C, class R, class... A>
std::function<R(C*, A...)> asFunction(R (C::*method)(A...)) {
    return [method](C* target, A... arguments) -> R { return (target->*method)(arguments...); };
}
template <class C, class R, class... A>
std::function<R(C*, A...)> asFunction(R (C::*method)(A...) const) {
    return [method](C* target, A... arguments) -> R { return (target->*method)(arguments...); };
}

template <class F>
struct Arity;
template <class R, class... A>
struct Arity<std::function<R(A...)>> {
    static constexpr std::size_t value = sizeof...(A);
};

/// A declaration that the compiler has compared with its function: both have as many parameters.
template <class F>
struct Declaration {
    std::string_view text;

    template <std::size_t N>
    consteval Declaration(const char (&literal)[N]) : text(literal, N - 1) {
        std::size_t count = isStatic(text) ? 0 : 1;
        forEachParameter(text, [&](std::string_view) { ++count; });
        if (count != Arity<decltype(asFunction(std::declval<F>()))>::value)
            throw "the declaration doesn't fit its function";
    }
};

/// The null object is null or 0; an object of a wrong class throws a `CastException`.
template <class T>
T argumentAs(BaseObject* object) {
    if constexpr (std::is_pointer_v<T>) {
        return checkedCast<std::remove_pointer_t<T>>(object);
    } else {
        BaseNumber* number = checkedCast<BaseNumber>(object);
        if (!number) return T();
        if constexpr (std::is_same_v<T, bool>)
            return number->boolValue();
        else if constexpr (std::is_floating_point_v<T>)
            return static_cast<T>(number->doubleValue());
        else
            return static_cast<T>(number->longLongValue());
    }
}

using Callback = std::function<BaseObject*(std::span<BaseObject* const> arguments)>;

template <class R, class... A>
Callback callbackFor(std::function<R(A...)> function) {
    return [function = std::move(function)](std::span<BaseObject* const> arguments) -> BaseObject* {
        const auto call = [&]<std::size_t... I>(std::index_sequence<I...>) {
            return function(argumentAs<std::decay_t<A>>(arguments[I])...);
        };
        constexpr auto indices = std::index_sequence_for<A...>();
        if constexpr (std::is_void_v<R>) {
            call(indices);
            return nullptr;
        } else if constexpr (std::is_same_v<R, LiteralString>) {
            return BaseString::stringWithLiteral(call(indices));
        } else {
            return boxed(call(indices));
        }
    };
}

}  // namespace rpc

/// A method that peers may call: its declaration, and a member function, or a function that takes the target first
/// unless the method is static.
///
/// What follows "=" in the declaration is the JSON value of an argument that a caller leaves out. The result is written
/// in the form of the `describe::Flag`s: `ByReference` hands out the object itself.
struct RemoteMethod {
    template <class F>
    RemoteMethod(rpc::Declaration<std::type_identity_t<F>> declaration, F function, uint32_t flags = 0)
        : declaration(declaration.text),
          callback(rpc::callbackFor(rpc::asFunction(std::move(function)))),
          flags(flags) {}

    std::string_view declaration;
    rpc::Callback callback;
    uint32_t flags;
};

/// Registers what peers may call on a class, by being a static object beside the class's code:
///
///     static const RemoteClass<BaseDate> remote{
///         {"BaseDate(double seconds)", [](double seconds) { return make<BaseDate>(seconds); }, describe::ByReference},
///         {"int getYear()", &BaseDate::getYear},
///     };
template <class T>
struct RemoteClass {
    RemoteClass(std::initializer_list<RemoteMethod> methods) : RemoteClass(T::className, methods) {}
    /// For a class whose `getClass` returns the name of its base.
    RemoteClass(const char* name, std::initializer_list<RemoteMethod> methods);
};

namespace rpc {

struct ClassInfo {
    std::string_view name;
    bool (*isInstance)(BaseObject* object);
    std::vector<RemoteMethod> methods;
};

/// The classes in the order of their registration, which ends when the program's static objects are made.
std::vector<ClassInfo>& registeredClasses();

}  // namespace rpc

template <class T>
RemoteClass<T>::RemoteClass(const char* name, std::initializer_list<RemoteMethod> methods) {
    const auto isInstance = [](BaseObject* object) { return cast<T>(object) != nullptr; };
    rpc::registeredClasses().push_back({name, isInstance, methods});
}
