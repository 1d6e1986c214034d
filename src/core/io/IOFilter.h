#pragma once

#include "core/io/IOAbstract.h"
#include "core/objects/BaseAutoreleaseInstance.h"

/// Hands every operation on to another stream, which it keeps alive.
class IOFilter : public Object<"IOFilter">, public IOAbstract {
public:
    explicit IOFilter(IOAbstract* stream) : inner_(stream), owner_(dynamic_cast<BaseObject*>(stream)) {}

    bool readIO(void* buffer, std::size_t& size) override { return inner_->readIO(buffer, size); }
    bool writeIO(const void* bytes, std::size_t size) override { return inner_->writeIO(bytes, size); }
    bool flush() override { return inner_->flush(); }
    void close() override { inner_->close(); }
    int64_t getOffset() override { return inner_->getOffset(); }
    bool setOffset(int64_t position) override { return inner_->setOffset(position); }
    int64_t getLength() override { return inner_->getLength(); }

private:
    IOAbstract* const inner_;
    const Retained<BaseObject> owner_;
};

/// Throws an `IOException` where the other stream fails, so that a reader of many small pieces needs one `catch`.
///
/// Fewer bytes than asked for are no failure.
class IOExceptionFilter final : public Object<"IOExceptionFilter", IOFilter> {
public:
    using Object::Object;

    bool readIO(void* buffer, std::size_t& size) override { return test(IOFilter::readIO(buffer, size)); }
    bool writeIO(const void* bytes, std::size_t size) override { return test(IOFilter::writeIO(bytes, size)); }
    bool flush() override { return test(IOFilter::flush()); }
    int64_t getOffset() override { return test(IOFilter::getOffset()); }
    bool setOffset(int64_t position) override { return test(IOFilter::setOffset(position)); }
    int64_t getLength() override { return test(IOFilter::getLength()); }

private:
    static bool test(bool succeeded);
    static int64_t test(int64_t result);
};
