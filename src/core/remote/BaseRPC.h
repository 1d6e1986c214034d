#pragma once

#include <string>
#include <unordered_map>

#include "core/remote/RemoteClass.h"

/// Calls methods by name for peers outside the process, who send and get text.
///
/// It knows what the `RemoteClass` objects registered, and nothing of sockets. Any thread may call; the method runs on
/// that thread.
class BaseRPC final : public Object<"BaseRPC"> {
public:
    static BaseRPC* sharedInstance();
    BaseRPC();

    /// The target and the arguments are relaxed JSON; a reference in them stands for its object. A method is "name" or
    /// "Class::name", a constructor "new Class". The result is text in JSON, or begins with "ERROR: ".
    static BaseString* callRPC(BaseString* target, BaseString* method, BaseString* arguments);
    static BaseString* callRPCWithLiterals(BaseString* target, const char* method, const char* arguments) {
        return callRPC(target, boxed(method), boxed(arguments));
    }
    /// Logs a message and makes it an error text.
    static BaseString* returnsError(BaseString* message);

private:
    struct Method {
        const rpc::ClassInfo& owner;
        const RemoteMethod& method;
        uint32_t minArguments = 0, maxArguments = 0;
        bool isStatic = false;
        std::vector<std::string_view> defaults;  ///< of the last parameters, as JSON

        Method(const rpc::ClassInfo& owner, const RemoteMethod& method);
        /// Why the call isn't possible, or null if it is.
        BaseString* fault(std::string_view className, BaseObject* target, uint32_t argumentCount) const;
        BaseString* call(BaseObject* target, BaseArray* arguments) const;
    };

    BaseString* call(BaseObject* target, std::string_view method, BaseArray* arguments) const;

    std::unordered_map<std::string, std::vector<Method>> methods_;  ///< by name, never changed
};
