/*
 * Adds a file layer to SQLite that leaves the work to the default one and descrambles what it has
 * read. SQLite allocates one block for each file: the default layer's state comes first, and for a
 * main database a `ScrambledFile` behind it. Opening such a file gets its descrambler and
 * exchanges its table of methods; from then on reading and closing come here first.
 */
#include "core/sql/ReadEncryptedFileLayer.h"

#include <sqlite3.h>

#include <algorithm>

#include "core/threads/logExceptions.h"

namespace ReadEncryptedFileLayer {

namespace {

constexpr char layerName[] = "read-encrypted";

// Never destroyed, so it can be used at any time while the program starts or ends. It is empty
// until `setDescrambler` is called.
MakeDescrambler& descramblerMaker() {
    static MakeDescrambler& maker = *new MakeDescrambler();
    return maker;
}

/// What stands behind the state that SQLite's own layer keeps of a file.
struct ScrambledFile {
    const sqlite3_io_methods* plain;  ///< of SQLite's own layer
    sqlite3_io_methods own;           ///< the same, but for reading and closing
    std::unique_ptr<SQLDescrambler> descrambler;
};

sqlite3_vfs& plainLayer() { return *sqlite3_vfs_find(nullptr); }
// Rounded up to a multiple of 16 to keep `ScrambledFile` aligned: 120 gives 128, and 128 stays.
std::size_t offsetOfState() { return (static_cast<std::size_t>(plainLayer().szOsFile) + 15) / 16 * 16; }
ScrambledFile* stateOf(sqlite3_file* file) {
    return reinterpret_cast<ScrambledFile*>(reinterpret_cast<char*>(file) + offsetOfState());
}

int readScrambled(sqlite3_file* file, void* buffer, int count, sqlite3_int64 position) {
    ScrambledFile* state = stateOf(file);
    const int result = state->plain->xRead(file, buffer, count, position);
    if (result != SQLITE_OK) return result;
    constexpr std::size_t longestPiece = 1024;
    for (std::span rest(static_cast<uint8_t*>(buffer), static_cast<std::size_t>(count)); !rest.empty();) {
        // A page of 4096 bytes at 8192 is done in four pieces, at 8192, 9216, 10240 and 11264.
        const std::span piece = rest.first(std::min(rest.size(), longestPiece));
        state->descrambler->descramble(piece, position);
        rest = rest.subspan(piece.size());
        position += static_cast<sqlite3_int64>(piece.size());
    }
    return SQLITE_OK;
}

int closeScrambled(sqlite3_file* file) {
    ScrambledFile* state = stateOf(file);
    // Fetched first, as the state is gone after the next line. The memory itself belongs to
    // SQLite, so only the destructor runs.
    const auto* plain = state->plain;
    std::destroy_at(state);
    return plain->xClose(file);
}

std::unique_ptr<SQLDescrambler> descramblerFor(sqlite3_file* file) {
    uint8_t fileValue[8];
    sqlite3_int64 size = 0;
    // Of a file with 4096 bytes, those from 4088 on are read, still through the plain methods.
    const bool isReadable =
        file->pMethods->xFileSize(file, &size) == SQLITE_OK && size >= 16 &&
        file->pMethods->xRead(file, fileValue, sizeof fileValue, size - sqlite3_int64{sizeof fileValue}) == SQLITE_OK;
    return isReadable && descramblerMaker() ? descramblerMaker()(fileValue) : nullptr;
}

int openScrambled(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* grantedFlags) {
    sqlite3_vfs& layer = plainLayer();
    const int result = layer.xOpen(&layer, name, file, flags, grantedFlags);
    // Journals and temporary files stay with the plain methods and have no state behind them, so
    // `stateOf` must not be used for them.
    if (result != SQLITE_OK || !(flags & SQLITE_OPEN_MAIN_DB)) return result;

    std::unique_ptr<SQLDescrambler> descrambler;  // nothing may be thrown through SQLite
    runLoggingExceptions("The key of a scrambled database", [&] { descrambler = descramblerFor(file); });
    if (!descrambler) {
        file->pMethods->xClose(file);
        // SQLite closes a file whose methods are set even when opening has failed; without this it
        // would be closed twice.
        file->pMethods = nullptr;
        return SQLITE_CANTOPEN;
    }
    auto* state = std::construct_at(stateOf(file), file->pMethods, *file->pMethods, std::move(descrambler));
    state->own.iVersion = std::min(state->own.iVersion, 2);  // later ones read past us, from mapped memory
    state->own.xRead = readScrambled;
    state->own.xClose = closeScrambled;
    file->pMethods = &state->own;
    return SQLITE_OK;
}

}  // namespace

void setDescrambler(MakeDescrambler makeDescrambler) { descramblerMaker() = std::move(makeDescrambler); }

const char* registeredName() {
    // SQLite keeps the pointer to the layer, which must therefore live as long as the program.
    static sqlite3_vfs layer = plainLayer();
    static const int registered = [] {
        layer.zName = layerName;
        // Makes SQLite allocate enough for both states.
        layer.szOsFile = static_cast<int>(offsetOfState() + sizeof(ScrambledFile));
        layer.xOpen = openScrambled;
        // The 0 keeps the plain layer the default. Otherwise `plainLayer` would find this one, and
        // opening would call itself without end.
        return sqlite3_vfs_register(&layer, 0);
    }();
    return registered == SQLITE_OK ? layerName : nullptr;
}

}  // namespace ReadEncryptedFileLayer
