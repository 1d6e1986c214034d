#pragma once

#include <string>
#include <string_view>

/// "Foo::bar" for a compiler's full signature such as "virtual void Foo::bar(int)".
std::string plainFunctionName(std::string_view signature);
