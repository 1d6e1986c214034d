#pragma once

class BaseBuffer;

/// A server's answer that holds text, without the byte order mark that some servers put before it.
BaseBuffer* answerText(BaseBuffer* answer);
