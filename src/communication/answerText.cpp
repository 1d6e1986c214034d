#include "communication/answerText.h"

#include "core/text/characters.h"
#include "core/values/BaseBuffer.h"

BaseBuffer* answerText(BaseBuffer* answer) {
    if (!answer) return nullptr;
    const std::string_view text = characters::withoutByteOrderMark(answer->view());
    return text.size() == answer->length() ? answer : BaseBuffer::bufferWithBytes(text.data(), text.size());
}
