#pragma once

class BaseBuffer;
class BaseString;

/// The contents of small files that are read again and again. They stay in memory for good: a file that changes on
/// disk keeps the contents that it had first. For any thread.
namespace CachedFileBinaryData {

/// Null when the file can't be read; then the next call tries again.
BaseBuffer* getFileBinaryData(BaseString* path);

}  // namespace CachedFileBinaryData
