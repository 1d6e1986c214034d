/*
 * Reads the geometry and the attribute table that share a path, record by record, into shapes. The
 * vertices of a record are split into its parts, and the named attributes are brought into UTF-8.
 * One damaged record or absent attribute ends the whole reading with an error.
 */
#include "datamaker/Shapefile.h"

#include <shapefil.h>

#include <memory>

#include "core/text/BaseString.h"
#include "core/text/numberText.h"
#include "datamaker/sources.h"

namespace {

/// Older files are written in Latin-1, and don't say so.
std::string inUtf8(const std::string& text) {
    if (str(text)->isValidUTF8()) return text;
    // Latin-1 numbers its letters as Unicode does, so widening is enough. The bytes must be
    // unsigned first: é is 0xE9, and from a signed char would become 0xFFE9.
    const std::basic_string<unsigned char> bytes(text.begin(), text.end());
    const std::u16string units(bytes.begin(), bytes.end());
    return BaseString::stringWithUTF16(units.c_str())->utf8();
}

std::vector<std::vector<BaseGeoPoint>> partsOf(const SHPObject& object) {
    std::vector<std::vector<BaseGeoPoint>> parts(1);
    // The first part exists from the start, so that a point, which lists no parts, has one too.
    // Starts of 0 and 5 split eight vertices into 5 and 3.
    for (int i = 0, nextPart = 1; i < object.nVertices; ++i) {
        if (nextPart < object.nParts && object.panPartStart[nextPart] == i) {
            parts.emplace_back();
            ++nextPart;
        }
        parts.back().push_back({object.padfX[i], object.padfY[i]});
    }
    return parts;
}

}  // namespace

double Shape::number(const std::string& name) const {
    const auto scanned = numberText::scanDouble(text(name));
    return scanned ? scanned->value : 0;
}

std::vector<Shape> readShapefile(const std::string& path, const std::vector<std::string>& attributeNames) {
    const std::unique_ptr<SHPInfo, void (*)(SHPHandle)> geometry(SHPOpen(path.c_str(), "rb"), SHPClose);
    const std::unique_ptr<DBFInfo, void (*)(DBFHandle)> table(DBFOpen(path.c_str(), "rb"), DBFClose);
    if (!geometry || !table) throw SourceError(path + ".shp", "can't be read");

    std::vector<Shape> shapes;
    for (int i = 0; i < geometry->nRecords; ++i) {
        BaseAutoreleaseInstance pool;
        const std::string place = path + ".shp, feature " + std::to_string(i + 1);
        const std::unique_ptr<SHPObject, void (*)(SHPObject*)> object(SHPReadObject(geometry.get(), i),
                                                                      SHPDestroyObject);
        if (!object) throw SourceError(place, "is damaged");
        // From here on, places in the result can differ from record numbers.
        if (object->nVertices == 0) continue;
        Shape& shape = shapes.emplace_back(Shape{partsOf(*object), {}});
        for (const std::string& name : attributeNames) {
            // An unknown name has the index -1, for which the read returns null. The next read
            // reuses the buffer, so the text is copied at once.
            const char* value = DBFReadStringAttribute(table.get(), i, DBFGetFieldIndex(table.get(), name.c_str()));
            if (!value) throw SourceError(place, "has no attribute \"" + name + "\"");
            shape.attributes[name] = inUtf8(value);
        }
    }
    return shapes;
}
