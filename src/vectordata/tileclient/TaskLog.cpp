/*
 * Writes each finished task as a line of text and turns such lines back into tasks. Recording
 * first copies the cache and its journal beside the log, and replay copies them back, so the tasks
 * meet the state that they met before. Times are written relative to the start time and added to
 * the new one when read. An answer is written as plain text or as Base64, and the reader decides
 * between them by looksLikeBase64 alone, so the writer has to apply the same test.
 */
#include "vectordata/tileclient/TaskLog.h"

#include <algorithm>

#include "core/formats/JSONParser.h"
#include "core/logging/log.h"
#include "core/objects/Description.h"
#include "core/text/characters.h"
#include "core/threads/logExceptions.h"
#include "core/values/Base64.h"
#include "core/values/BaseMutableBuffer.h"
#include "platform/clock.h"

namespace {

// Must name the columns in the order of the enum below. A replay refuses a log whose first line
// differs from this.
constexpr std::string_view header =
    "Job\tPriority\tContext\tInsertT\tMinT\tStartT\tEndT\tRetryD\tArgs\tURL\tHttpCode\tDownloaded";
// The last enumerator is the number of columns, 12, which taskOfLine requires of each line.
enum Column { Job, Priority, Context, InsertT, MinT, StartT, EndT, RetryD, Args, URL, HttpCode, Downloaded, Columns };

BaseString* journalOf(BaseString* database) { return formatted("%S-journal", database); }
BaseString* snapshotOf(BaseString* log) { return formatted("%S.db", log); }

// Without a source, an old file at the destination has to go: a journal left from another state
// could be applied to the database that is put beside it. True if neither exists.
bool copyOrDelete(BaseString* source, BaseString* destination) {
    if (BaseFile::fileExistsAtPath(source)) return BaseFile::copyFile(source, destination);
    return !BaseFile::fileExistsAtPath(destination) || BaseFile::deleteFile(destination);
}

/// By this the reader tells bytes from text.
bool looksLikeBase64(std::string_view text) {
    // Only the first ten characters count: "abcdefghij" passes, while JSON fails at its opening
    // brace or bracket.
    constexpr std::size_t lookedAt = 10;
    const auto isOfAlphabet = [](char c) {
        return characters::isLetter(c) || characters::isDigit(c) || c == '+' || c == '/';
    };
    return text.size() >= lookedAt && std::all_of(text.begin(), text.begin() + lookedAt, isOfAlphabet);
}

bool breaksColumn(char c) { return c == '\t' || c == '\r' || c == '\n' || c == '\0'; }

BaseString* columnOfAnswer(BaseBuffer* answer) {
    if (!answer) return ""_S;
    const std::string_view bytes = answer->view();
    BaseString* text = str(bytes);
    // Tabs and line breaks would split the line, and text such as "abcdefghij" would be decoded by
    // the reader, so both are encoded.
    const bool isPlain =
        text->isValidUTF8() && std::none_of(bytes.begin(), bytes.end(), breaksColumn) && !looksLikeBase64(bytes);
    return isPlain ? text : base64EncodeBuffer(answer);
}

BaseBuffer* answerOfColumn(BaseString* column) {
    // An empty answer and none at all are both written as an empty column, and both come back as
    // null.
    if (column->isEmpty()) return nullptr;
    if (looksLikeBase64(column->view())) return base64DecodeString(column);
    return BaseBuffer::bufferWithBytes(column->utf8(), column->length());
}

BaseString* columnOfContext(const std::shared_ptr<TaskContext>& context) {
    if (!context) return "(null)"_S;
    return context->seed ? formatted("%d: %s", context->count, context->seed.get()) : formatted("%d", context->count);
}

}  // namespace

std::unique_ptr<TaskLog> TaskLog::beginRecording(BaseString* path, BaseString* cachePath, double startTime) {
    // The header is flushed at once, so a file that cannot be written is noticed before the cache
    // is copied.
    BaseFile* file = BaseFile::fileAtPath(path, BaseFile::OpenEmpty);
    if (!file || !file->writeIO(header.data(), header.size()) || !file->writeIO("\n", 1) || !file->flush())
        return nullptr;
    // An empty file stands for a cache that didn't exist yet.
    BaseString* snapshot = snapshotOf(path);
    const bool hasSnapshot = BaseFile::fileExistsAtPath(cachePath) ? BaseFile::copyFile(cachePath, snapshot)
                                                                   : writeBytesToFile(nullptr, snapshot);
    if (!hasSnapshot || !copyOrDelete(journalOf(cachePath), journalOf(snapshot))) return nullptr;
    return std::make_unique<TaskLog>(file, startTime);
}

std::unique_ptr<TaskLog> TaskLog::beginReplay(BaseString* path, BaseString* cachePath, double startTime) {
    BaseFile* file = BaseFile::fileAtPath(path, BaseFile::OpenForReading);
    auto* line = make<BaseMutableBuffer>();
    if (!file || !file->readLine(line) || line->view() != header) return nullptr;

    BaseString* snapshot = snapshotOf(path);
    BaseString* copy = formatted("%S.replay", cachePath);
    // The snapshot is first copied under another name and then moved, so a copy that breaks off
    // does not damage the present cache.
    const bool isRestored = BaseFile::fileExistsAtPath(snapshot) && BaseFile::copyFile(snapshot, copy) &&
                            BaseFile::movePath(copy, cachePath) &&
                            copyOrDelete(journalOf(snapshot), journalOf(cachePath));
    return isRestored ? std::make_unique<TaskLog>(file, startTime) : nullptr;
}

void TaskLog::write(const ServerTask& task) {
    using namespace describe;
    // The key may contain separators, which become spaces to keep the number of columns. The
    // arguments need no such step, as JSON escapes control characters within strings.
    std::string key(orEmpty(task.requestKey.get())->view());
    std::replace_if(key.begin(), key.end(), breaksColumn, ' ');
    BaseString* line = formatted("%s\t%s\t%s\t%.3f\t%.3f\t%.3f\t%.3f\t%.3f\t%s\t%s\t%d\t%s\n", task.jobName(),
                                 task.priorityName(), columnOfContext(task.owner.lock()),
                                 task.insertionTime - startTime_, task.minimumExecutionTime - startTime_,
                                 task.startTime - startTime_, platform::monotonicSeconds() - startTime_,
                                 task.retryDelay, BaseObject::toString(task.arguments, JSON | Compact | SortKeys), key,
                                 task.httpStatus, columnOfAnswer(task.downloaded));
    // Each line is flushed, so that the log is of use even after an abrupt end. A failure is only
    // logged and does not affect the task.
    if (!file_->writeIO(line->utf8(), line->length()) || !file_->flush())
        logError("Cannot write to the task log %S", file_->getPath());
}

std::optional<ServerTask> TaskLog::read() {
    std::optional<ServerTask> task;
    for (auto* line = make<BaseMutableBuffer>(); !task && file_->readLine(line);) {
        // Frees the temporary objects of each line, however many are passed over. The task's own
        // objects survive, being retained by its fields.
        BaseAutoreleaseInstance pool;
        runLoggingExceptions("Line of a task log", [&] { task = taskOfLine(str(line->view())); });
    }
    return task;
}

std::optional<ServerTask> TaskLog::taskOfLine(BaseString* line) const {
    auto* columns = line->componentsSeparatedByString("\t"_S);
    if (columns->count() != Columns) {
        logError("A line of the task log %S has %u columns", file_->getPath(), columns->count());
        return std::nullopt;
    }
    const auto text = [=](Column column) { return columns->objectAtIndex(column); };
    // The number leads the column, so "3: seed" gives 3, while "(null)", written for an owner that
    // was gone, gives 0.
    if (BaseString::intValue(text(Context)) == 0) return std::nullopt;

    ServerTask task;
    task.setJobAndPriority(text(Job), text(Priority));
    task.arguments = cast<BaseDictionary>(JSONParser::parseJSON(text(Args), false));
    // With a recording started at 1000, an insertion at 1012.5 is written as 12.500; a replay
    // started at 50 reads it as 62.5.
    task.insertionTime = startTime_ + BaseString::doubleValue(text(InsertT));
    task.minimumExecutionTime = startTime_ + BaseString::doubleValue(text(MinT));
    task.startTime = startTime_ + BaseString::doubleValue(text(StartT));
    task.retryDelay = BaseString::doubleValue(text(RetryD));
    task.httpStatus = BaseString::intValue(text(HttpCode));
    // An empty column stands for a task without a request, whose key stays null.
    if (!text(URL)->isEmpty()) task.requestKey = text(URL);
    task.downloaded = answerOfColumn(text(Downloaded));
    return task;
}
