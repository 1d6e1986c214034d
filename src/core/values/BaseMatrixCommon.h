#pragma once

#include <array>
#include <functional>
#include <memory>
#include <span>

#include "core/values/BaseBuffer.h"

/// The part of a matrix that doesn't depend on the type of its elements: their bytes in one block, those with
/// neighbouring last indices side by side.
///
/// One thread fills it; after that any number may read it.
class BaseMatrixCommon : public Object<"BaseMatrix"> {
public:
    static constexpr unsigned mostDimensions = 3;
    /// Computes one value from many.
    using Reducer = std::function<double(std::span<const double>)>;

    /// Without elements until it is allocated.
    explicit BaseMatrixCommon(unsigned dimensionCount) : dimensionCount_(dimensionCount) {}

    /// New elements, which are not initialised, in place of the old ones.
    void allocate(std::span<const std::size_t> sizes, std::size_t elementSize);
    void zeroFill();

    unsigned dimensionCount() const { return dimensionCount_; }
    std::size_t size(unsigned dimension) const { return sizes_[dimension]; }
    std::size_t stride(unsigned dimension) const { return strides_[dimension]; }  ///< bytes between neighbours
    std::size_t byteSize() const { return byteSize_; }

    BaseBuffer* toBuffer() const { return BaseBuffer::bufferWithBytes(data_.get(), byteSize_); }
    /// False, with nothing changed, for null and for a buffer of another size.
    bool loadFromBuffer(BaseBuffer* buffer);

    /// Reduces each line along the last dimension to one value of `output`, which has one dimension less, or a single
    /// element for a matrix of one dimension. With `skipNaN` the reducer may get no values.
    void reduceLastDimension(const Reducer& reducer, bool skipNaN, BaseMatrixCommon& output) const;

    virtual double valueAsDouble(std::size_t byteOffset) const = 0;

    bool isEqualTyped(BaseObject* other) override;
    BaseString* description(uint32_t flags) override;

protected:
    uint8_t* bytes() const { return data_.get(); }

private:
    void describeFrom(unsigned dimension, std::size_t byteOffset, InlineTextBuffer& text) const;

    const unsigned dimensionCount_;
    std::array<std::size_t, mostDimensions> sizes_{}, strides_{};
    std::size_t byteSize_ = 0;
    std::unique_ptr<uint8_t[]> data_;
};

// Reducers. The smallest of no values is infinity; a NaN only counts when it is the last value.
double minimumOfValues(std::span<const double> values);
double sumOfValues(std::span<const double> values);
