/*
 * Lays out, compares, reduces and prints matrices knowing only the sizes, the strides and the
 * bytes. `allocate` sets all of these together, and the other methods walk the block by byte
 * offsets that follow from them. Where a number is needed, `valueAsDouble` of the derived class
 * reads it at such an offset.
 */
#include "core/values/BaseMatrixCommon.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <numeric>
#include <vector>

#include "core/objects/Description.h"

void BaseMatrixCommon::allocate(std::span<const std::size_t> sizes, std::size_t elementSize) {
    data_.reset();
    byteSize_ = elementSize;
    // From the last dimension to the first, each stride is the size of everything inside it: 3 by
    // 4 floats get strides of 16 and 4 bytes, and 48 bytes in all.
    for (unsigned i = dimensionCount_; i-- > 0;) {
        sizes_[i] = sizes[i];
        strides_[i] = byteSize_;
        byteSize_ *= sizes[i];
    }
    data_ = std::make_unique_for_overwrite<uint8_t[]>(byteSize_);
}

void BaseMatrixCommon::zeroFill() { std::fill_n(data_.get(), byteSize_, uint8_t{0}); }

bool BaseMatrixCommon::loadFromBuffer(BaseBuffer* buffer) {
    // Only the size is checked. The bytes are taken as they are, so they must come from the same
    // element type and layout.
    if (!buffer || buffer->length() != byteSize_) return false;
    std::copy_n(buffer->bytes(), byteSize_, data_.get());
    return true;
}

// `output` must be another matrix, since its old elements are dropped before the first line is
// read, and its elements must be doubles.
void BaseMatrixCommon::reduceLastDimension(const Reducer& reducer, bool skipNaN, BaseMatrixCommon& output) const {
    const unsigned last = dimensionCount_ - 1;
    const std::size_t single = 1;
    output.allocate(last > 0 ? std::span(sizes_).first(last) : std::span(&single, 1), sizeof(double));

    auto* results = reinterpret_cast<double*>(output.data_.get());
    const std::size_t lineCount = output.byteSize_ / sizeof(double);
    std::vector<double> line;
    line.reserve(sizes_[last]);
    // Never reset between lines: they follow each other without gaps, so the end of one is the
    // start of the next.
    std::size_t offset = 0;
    for (std::size_t i = 0; i < lineCount; ++i) {
        line.clear();
        for (std::size_t k = 0; k < sizes_[last]; ++k, offset += strides_[last]) {
            const double value = valueAsDouble(offset);
            if (!skipNaN || !std::isnan(value)) line.push_back(value);
        }
        results[i] = reducer(line);
    }
}

double minimumOfValues(std::span<const double> values) {
    double smallest = std::numeric_limits<double>::infinity();
    for (const double value : values)
        if (!(smallest < value)) smallest = value;
    return smallest;
}

double sumOfValues(std::span<const double> values) { return std::accumulate(values.begin(), values.end(), 0.0); }

// As an object

bool BaseMatrixCommon::isEqualTyped(BaseObject* other) {
    const auto* matrix = static_cast<const BaseMatrixCommon*>(other);
    // Sizes and strides come first because together they fix the byte count; only then may both
    // blocks be compared up to the same end.
    return sizes_ == matrix->sizes_ && strides_ == matrix->strides_ &&
           std::equal(data_.get(), data_.get() + byteSize_, matrix->data_.get());
}

BaseString* BaseMatrixCommon::description(uint32_t flags) {
    InlineTextBuffer text;
    text.append(describe::headerOf(this, flags));
    describeFrom(0, 0, text);
    return text.toString();
}

void BaseMatrixCommon::describeFrom(unsigned dimension, std::size_t byteOffset, InlineTextBuffer& text) const {
    const unsigned last = dimensionCount_ - 1;
    text.appendByte('{');
    for (std::size_t i = 0; i < sizes_[dimension]; ++i, byteOffset += strides_[dimension]) {
        if (dimension < last)
            describeFrom(dimension + 1, byteOffset, text);
        else if (strides_[last] == sizeof(double))
            appendFormat(text, "%.15g, ", valueAsDouble(byteOffset));
        else
            appendFormat(text, "%.7g, ", valueAsDouble(byteOffset));
    }
    // Takes back the ", " behind the last entry. An empty dimension has none, and cutting there
    // would remove the brace.
    if (sizes_[dimension] > 0) text.truncate(text.size() - 2);
    text.append("}, ");
}
