/*
 * Makes the null object on first use, never deletes it, and prints it with the word that the
 * syntax bits of the flags pick.
 */
#include "core/objects/BaseNull.h"

#include "core/objects/Description.h"
#include "core/text/BaseString.h"

BaseNull* BaseNull::sharedInstance() {
    static BaseNull* const instance = new BaseNull();
    return instance;
}

BaseString* BaseNull::description(uint32_t flags) {
    static constexpr std::string_view texts[] = {"NULL", "null", "nil", "<BaseNull/>", "null", "BASE_NULL", "", "%MDT"};
    return describe::withHeader(this, str(texts[flags & describe::SyntaxMask]), flags);
}
