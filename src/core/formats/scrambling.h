#pragma once

class BaseBuffer;

// A light disguise for route files and documents, so that nobody edits them by accident: "%MDT", four bytes that
// differ each time, and the content changed by them. It keeps no secret.

BaseBuffer* scrambleBuffer(BaseBuffer* content);  ///< null for null
/// Null for bytes that are not scrambled. A caller that also accepts plain content then uses the bytes as they are.
BaseBuffer* descrambleBuffer(BaseBuffer* scrambled);
