/*
 * Compares the size that the encoded data claim with the limit before decoding, so that too large
 * a picture takes no memory for pixels.
 */
#include "vectordata/sources/tilePicture.h"

#include "core/images/BaseImage.h"

BaseImage* decodeTilePicture(BaseBuffer* data, bool flip) {
    const BaseImage::Size size = BaseImage::encodedSizeOfData(data);
    const bool fits = size.width <= longestTileSide && size.height <= longestTileSide;
    return fits ? BaseImage::imageWithEncodedData(data, flip) : nullptr;
}
