#pragma once

#include "core/values/BaseBuffer.h"

// The standard alphabet with "=" at the end, without line breaks.

BaseString* base64EncodeBytes(const void* bytes, std::size_t length);
BaseString* base64EncodeBuffer(BaseBuffer* buffer);  ///< null for null
/// Passes over every character that isn't of the alphabet. Null for null.
BaseBuffer* base64DecodeString(BaseString* string);
