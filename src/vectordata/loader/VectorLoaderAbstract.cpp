/*
 * Turns styled point features into icons or labels and holds what the loaders share: their
 * identity, the style sheet, the texture settings of a pass and the notice that their output is
 * out of date. A point goes through convertPointFeature, which filters it, has makeIcon or
 * makeLabel build the element, lets the subclass adjust it and then adds it to the results.
 * Several workers do this at once, so the conversions write to the caller's results and not to the
 * loader. The texture settings change in beginLoadingPass, before the workers start.
 */
#include "vectordata/loader/VectorLoaderAbstract.h"

#include "core/notifications/NotificationCenter.h"
#include "core/objects/Description.h"
#include "core/remote/RemoteClass.h"
#include "core/text/Format.h"
#include "core/values/UnitText.h"
#include "geography/magnetism/MagneticDeclinationManager.h"
#include "vectordata/filters/SelectedFields.h"
#include "vectordata/sources/VDDatabaseSourceAbstract.h"
#include "vectordataengine/messages/Aero.h"
#include "vectorengine/data/VectorEnginePointData.h"
#include "vectorengine/data/VectorEngineTextData.h"

namespace {

using Style = VectorLoaderAbstract::Style;

/// Along the main runway, or else towards magnetic north.
double bearingOfWaypoint(BaseBuffer* feature, const VEVector3d& position) {
    // Initialised before the field selection below, which names fields of this message class. Both
    // are function statics, so the first call sets them up once even if several workers arrive
    // together.
    [[maybe_unused]] static BaseObject* const registered = ensureAeroMessagesRegistered();
    // Allocated and never deleted, so it is not destroyed at exit while a worker might still
    // decode with it. Just the two fields used below are selected.
    static const auto& fields = *new SelectedFields<Aero::Waypoint>(Array("main_orientation"_S, "mag_dec"_S));
    const Aero::Waypoint* waypoint = fields.decode(feature);
    // Zero counts as not set: with main_orientation 0 and mag_dec 4 the result is 4. The
    // declination at the position is looked up if both are zero.
    if (waypoint->main_orientation != 0) return waypoint->main_orientation;
    if (waypoint->mag_dec != 0) return waypoint->mag_dec;
    return MagneticDeclinationManager::sharedManager()->declinationAt(position.toGeoPoint());
}

/// In degrees; 0 where there is none.
double bearingOfFeature(BaseBuffer* feature, BaseString* className, const VEVector3d& position) {
    double bearing = 0;
    if (className->view() == "Aero.Waypoint") {
        bearing = bearingOfWaypoint(feature, position);
    } else if (className->view() == "Geo.Landmark") {
        // Reads the one field instead of decoding the whole landmark; a missing or non-numeric
        // value leaves the bearing at 0.
        BaseObject* value = ProtobufEngine::sharedInstance()->parseSingleObject(className, feature, "bearing"_S);
        if (auto* number = cast<BaseNumber>(value)) bearing = number->doubleValue();
    }
    // NaN or infinity from the data must not reach the icon's rotation.
    return std::isfinite(bearing) ? bearing : 0;
}

// Applies to both hemispheres: with "maxlat" 85, points at 85.1 and -85.1 are left out. The
// tolerance keeps a point that lies exactly on the limit but comes back from cartesian coordinates
// as 85.0000000001. A limit of 90 or more, also the default, skips the conversion to a latitude.
bool isBeyondHighestLatitude(Style* pointStyle, const VEVector3d& position) {
    constexpr double rounding = 1e-9;  // degrees
    const double highest = pointStyle->dictionary()->doubleForKey("maxlat"_S, 90);
    return highest < 90 && std::abs(position.toGeoPoint().latitude) > highest + rounding;
}

}  // namespace

// The address makes the identifier unique among living loaders; the kind's name makes it readable.
// The style sheet is the shared instance, not one per loader.
VectorLoaderAbstract::VectorLoaderAbstract(Type type)
    : type(type),
      identifier(formatted("%p_%S", static_cast<void*>(this), VEDataKindNames.convert(type))),
      style(VectorEngineLuaStyle::sharedInstance()) {}

void VectorLoaderAbstract::beginLoadingPass() {
    BaseString* path = getSourceFilePath();
    // textureEnabled is assigned only when the sheet has a texture style for this path; otherwise
    // it keeps its value from the pass before.
    if (bool enabled = false; style->getTextureStyle(path ? path : ""_S, textureTint, enabled))
        textureEnabled = enabled;
}

void VectorLoaderAbstract::postLoaderUpdated() {
    NotificationCenter::notify(notification::loaderUpdated, Dict("source"_S, this), this);
}

void VectorLoaderAbstract::pointElementCreated(VectorEngineElementData*, BaseBuffer*, BaseString*) {}

std::vector<Style*> VectorLoaderAbstract::stylesAtLevel(BaseString* section, uint8_t lod) const {
    StyleList* styles = style->stylesForClass(section);
    std::vector<Style*> found;
    // Carries the position of the search from call to call, so that each call goes on after the
    // style found last. The attributes are empty because there is no feature to match.
    int index = 0;
    while (Style* next = style->findStyleForAttributes(lod, styles, sharedEmptyDictionary(), index))
        found.push_back(next);
    return found;
}

uint8_t VectorLoaderAbstract::layerOf(Style* drawStyle) const { return style->layerForOrder(orderOf(drawStyle)); }

void VectorLoaderAbstract::convertPointFeature(const CubicGeoPointT<double>& position, Style* pointStyle,
                                               BaseBuffer* feature, BaseString* className, int64_t featureId,
                                               BaseDictionary* results) {
    // A style that is not interactive gets noIdentifier, so its elements carry no feature id.
    const PointFeature point{position.toCartesian(), feature, className,
                             pointStyle->isInteractive() ? featureId : noIdentifier};
    if (!isFinite(point.position) || isBeyondHighestLatitude(pointStyle, point.position)) return;
    // The style's file decides: with one the point becomes an icon that carries its labels,
    // without one it is a label alone. Just the label can come back null, for want of a style or a
    // text.
    const bool hasIcon = pointStyle->file() != nullptr;
    VectorEngineElementData* element = hasIcon ? makeIcon(point, pointStyle) : makeLabel(point, pointStyle);
    if (!element) return;

    // Elements of the MORA grid get a fixed priority and bypass the subclass hook.
    if (type == kMoraGrid)
        element->declutterPriority = VectorEngineElementData::neverDecluttered;
    else
        pointElementCreated(element, feature, className);
    results->arrayForKeyCreating(hasIcon ? ".icons"_S : ".texts"_S)->addObject(element);
}

VectorEngineElementData* VectorLoaderAbstract::makeIcon(const PointFeature& point, Style* iconStyle) const {
    const bool isOriented = iconStyle->isOriented();
    // The bearing requires decoding the feature, so it is worked out for oriented styles only.
    const double angle = isOriented ? bearingOfFeature(point.encoded, point.className, point.position) : 0;
    auto* icon = make<VectorEnginePointData>(orderOf(iconStyle), toFloat(point.position), iconStyle->offset(),
                                             iconStyle->textureKey(), iconStyle->width(), angle, isOriented,
                                             layerOf(iconStyle), type, point.objectId);
    // Font and layer are set from the first label alone; the second passes neither. A feature
    // without the label's text still gets its icon, unlike in makeLabel.
    if (Style* label = iconStyle->label()) {
        icon->setLabelFont(label->font(), layerOf(label));
        icon->setLabel(labelTextForStyle(label, point.encoded, point.className), label->size(), label->offset(),
                       label->align(), label->color(), label->outline());
    }
    if (Style* label = iconStyle->label2())
        icon->setSecondLabel(labelTextForStyle(label, point.encoded, point.className), label->size(), label->offset(),
                             label->align(), label->color(), label->outline());
    return icon;
}

VectorEngineElementData* VectorLoaderAbstract::makeLabel(const PointFeature& point, Style* pointStyle) const {
    Style* label = pointStyle->label();
    BaseString* text = label ? labelTextForStyle(label, point.encoded, point.className) : nullptr;
    if (!text) return nullptr;
    // The halo grows with the label's size and is rounded to the nearest whole number, from the
    // size before it is truncated: a size of 12.7 is passed on as 12, but the halo is computed
    // from 12.7.
    const auto halo = static_cast<int32_t>(std::lround(VectorEnginePointData::Label::haloPerSize * label->size()));
    return make<VectorEngineTextData>(orderOf(pointStyle), text, label->font(), static_cast<int32_t>(label->size()),
                                      halo, label->color(), label->outline(), toFloat(point.position), label->align(),
                                      label->offset(), layerOf(label), type, point.objectId);
}

BaseString* VectorLoaderAbstract::labelTextForStyle(Style* label, BaseBuffer* feature, BaseString* className) {
    BaseDictionary* keys = label->dictionary();
    // A fixed text wins, and the feature is then not parsed at all.
    if (BaseString* text = keys->stringForKey("text"_S)) return text;
    BaseString* field = keys->stringForKey("field"_S);
    BaseObject* value =
        field ? ProtobufEngine::sharedInstance()->parseSingleObject(className, feature, field) : nullptr;
    if (!value) return nullptr;

    auto* number = cast<BaseNumber>(value);
    // "uformat" applies to numbers only; other values, and numbers without it, are shown in their
    // display form.
    BaseString* format = number ? keys->stringForKey("uformat"_S) : nullptr;
    if (!format) return toString(value, describe::Display);
    // Floating values pass on their type id as the kind of unit; integers pass 0.
    const uint8_t unitKind = number->value().isFloating() ? number->value().typeId : 0;
    return formatDoubleWithUnits(format, number->doubleValue(), unitKind);
}

// Registers getSourceFilePath under this class name. The signature is repeated as a string, so a
// change to the method has to be made here too.
static const RemoteClass<VectorLoaderAbstract> remote("VectorLoaderAbstract",
                                                      {{"BaseString* getSourceFilePath()",
                                                        &VectorLoaderAbstract::getSourceFilePath}});
