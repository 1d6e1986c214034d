#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>

/// Makes the bytes of one scrambled database readable.
class SQLDescrambler {
public:
    virtual ~SQLDescrambler() = default;
    /// Changes up to 1024 bytes in place that stand at that position of the file.
    virtual void descramble(std::span<uint8_t> bytes, int64_t position) = 0;
};

/// The file layer through which SQLite reads databases whose content is scrambled. Nothing is ever written through it.
///
/// Somebody who has the key sets the way to make descramblers; without it such a database can't be opened.
namespace ReadEncryptedFileLayer {

/// Gets the last 8 bytes of the file, which differ from file to file; null refuses the file.
using MakeDescrambler = std::function<std::unique_ptr<SQLDescrambler>(std::span<const uint8_t, 8> fileValue)>;

/// Before the first such database is opened.
void setDescrambler(MakeDescrambler makeDescrambler);
/// The name by which SQLite knows the layer, registered when it is first asked for.
const char* registeredName();

}  // namespace ReadEncryptedFileLayer
