/*
 * Answers a tap on a NOTAM, SNOWTAM or ASHTAM with the entries for its pop-up. payloadForFeature
 * splits the identifier into row and kind, readMessage fetches and parses the row, and the
 * payloadOf for the type of the message builds the dictionary on top of the entries for its
 * period. While signs are drawn, pointElementCreated keeps their messages under a mutex, so that
 * readMessage has something to fall back on when the database can't be read soon.
 */
#include "vectordata/loader/notams/VDNotamsLoader.h"

#include "core/images/BaseImage.h"
#include "core/settings/ConfigurationManager.h"
#include "core/sql/SQLWrapper.h"
#include "core/text/Format.h"
#include "core/threads/succeedsSoon.h"
#include "core/values/BaseColor.h"
#include "vectordata/filters/VDNotamFilter.h"
#include "vectordata/loader/notams/notamTexts.h"
#include "vectordata/sources/damagedTiles.h"
#include "vectordataengine/codec/ProtobufEngine.h"
#include "vectordataengine/database/VDPayloadGetter.h"
#include "vectordataengine/database/VectorDatabaseMetadata.h"
#include "vectordataengine/messages/VectorTile.h"
#include "vectorengine/data/VectorEngineElementData.h"

namespace {

using namespace Aero;

// Marks an identifier as that of an area; the other bits are the row. Row 7 is 7 as a sign and
// 4611686018427387911 as an area.
constexpr uint64_t areaBit = uint64_t{1} << 62;
constexpr uint64_t validityOfReports = 86400;  ///< seconds from the observation of snow or ash
constexpr int32_t activatesAirspaces = 3;      ///< in place of an `Activeness`

/// The entries that tell when a message counts.
BaseDictionary* periodEntries(uint64_t start, uint64_t end, bool isEstimated = false) {
    const int32_t activeness =
        VDNotamFilter::classifyValidity(static_cast<int64_t>(start), static_cast<int64_t>(end), isEstimated);
    // The periods are a list of pairs in seconds, here with a single pair, as in [[1000000,
    // 1086400]].
    return Dict("detailed_periods"_S, formatted("[[%u, %u]]", start, end),  //
                "Validity"_S, validityText(start, end, isEstimated),        //
                "icon"_S, notamIcon(start, end, isEstimated),               //
                "kNotamCurrentlyActive"_S, activeness);
}

BaseString* textInChosenForm(const Notam* notam) {
    // Read anew for each payload, so a changed setting applies from the next tap on.
    const int32_t mode = ConfigurationManager::sharedInstance()->getIntValue("notams_popup_mode"_S);
    return mode == 1 ? icaoNotamText(notam) : mode == 2 ? plainNotamText(notam) : notam->iteme.get();
}

BaseDictionary* payloadOf(const Notam* notam, bool isArea) {
    // Without a telling condition the title is the subject alone, else both with a slash between
    // them.
    const bool hasCondition = notam->code45 != Code45::Unknown && notam->code45 != Code45::Plain_language;
    BaseString* subject = enumDisplayName(notam->code23);
    BaseString* condition = hasCondition ? enumDisplayName(notam->code45) : nullptr;
    BaseString* places = BaseString::componentsJoinedByString(notam->itema, ", "_S);

    // endOf puts the distant future in place of a missing end, so the period is never left with an
    // end of 0.
    BaseDictionary* payload = periodEntries(notam->startvalidity, endOf(notam), notam->estimation);
    // Replaces the value that periodEntries worked out from the times, and so has to come after
    // it.
    if (notam->mode == NotamMode::Airspace) payload->setObjectForKey(activatesAirspaces, "kNotamCurrentlyActive"_S);
    payload->addEntriesFromDictionary(
        Dict(payloadKey::type, isArea ? "area_notams"_S : "notams"_S,                        //
             "ID"_S, formatted("%S %S", orEmpty(notam->nof.get()), notamNumberText(notam)),  //
             "location_indicator"_S, places,                                                 //
             "Title"_S, condition ? formatted("%S / %S", subject, condition) : subject,      //
             "ShortTitle"_S, subject,                                                        //
             "NotamCode45"_S, condition,                                                     //
             "Code"_S, notamCodeText(notam),                                                 //
             "Traffic"_S, enumName(notam->traffic),                                          //
             "raw_notam"_S, textInChosenForm(notam),                                         //
             "ItemD"_S, notam->itemd, "ItemE"_S, notam->iteme, "ItemF"_S, notam->itemf, "ItemG"_S, notam->itemg,
             "kNotamActivateAirspaces"_S, notam->airspaces_names));
    return payload;
}

/// The entries that a SNOWTAM and an ASHTAM share.
BaseDictionary* reportEntries(BaseString* title, BaseString* code, BaseString* issuer, uint32_t number,
                              uint64_t observation) {
    // A report carries no end of its own, so one is derived: observed at 1000000, it counts until
    // 1086400.
    BaseDictionary* entries = periodEntries(observation, observation + validityOfReports);
    // The number is padded to four digits: 12 becomes "0012".
    entries->addEntriesFromDictionary(Dict("ID"_S, formatted("%S %04u", orEmpty(issuer), number),  //
                                           "Title"_S, title, "ShortTitle"_S, title,                //
                                           "Code"_S, code, "Traffic"_S, "IV"_S));
    return entries;
}

// A SNOWTAM belongs to an aerodrome and is shown as a point; its text goes both into "raw_notam"
// as a whole and into "ItemE" runway by runway.
BaseDictionary* payloadOf(const Snowtam* snowtam) {
    BaseDictionary* payload =
        reportEntries("SNOWTAM"_S, "QYAXX"_S, snowtam->aerodrome, snowtam->number, snowtam->observation);
    payload->addEntriesFromDictionary(Dict(payloadKey::type, "notams"_S,                //
                                           "location_indicator"_S, snowtam->aerodrome,  //
                                           "raw_notam"_S, snowtamText(snowtam),         //
                                           "ItemE"_S, snowtamRunwayText(snowtam)));
    return payload;
}

// An ASHTAM belongs to a flight information region and is therefore typed as an area. Its text
// goes into "ItemE" alone.
BaseDictionary* payloadOf(const Ashtam* ashtam) {
    BaseDictionary* payload =
        reportEntries("ASHTAM"_S, "QYBXX"_S, ashtam->nationalletter, ashtam->number, ashtam->observation);
    payload->addEntriesFromDictionary(Dict(payloadKey::type, "area_notams"_S,    //
                                           "location_indicator"_S, ashtam->fir,  //
                                           "ItemE"_S, ashtamText(ashtam)));
    if (ashtam->upper_alt > 0)  // else nobody knows how high the ash is
        payload->addEntriesFromDictionary(
            Dict("ItemF"_S, altitudeText(ashtam->lower_alt), "ItemG"_S, altitudeText(ashtam->upper_alt)));
    return payload;
}

/// Null for a database that has none.
BaseString* nameOfAreaTable(BaseDictionary* metadata) {
    // The table is recognised by the structure noted in its metadata, not by its name; the first
    // match is taken.
    for (auto* name : *metadata->allKeysAsStrings())
        if (metadata->dictionaryForKey(name)->stringForKey(metadataKey::structure, ""_S)->view() == "rtree_areas")
            return name;
    return nullptr;
}

}  // namespace

BaseImage* notamIcon(uint64_t start, uint64_t end, bool isEndEstimated) {
    // The style is asked with made-up attributes. Since "code23" is fixed, the sign depends on the
    // times and the estimate alone, not on the subject of the NOTAM.
    auto* style = findStyleForProtobuf("Aero.Notam"_S, Dict("startvalidity"_S, start, "endvalidity"_S, end,
                                                            "estimation"_S, isEndEstimated, "code23"_S, "LA"_S));
    if (!style || !style->file()) return nullptr;
    const auto [r, g, b, a] = style->color();
    return BaseImage::recoloredImageWithResource(style->file(), BaseColor::colorWithRGBA(r, g, b, a), nullptr, nullptr);
}

VDNotamsLoader::VDNotamsLoader(VDDatabaseSourceAbstract* source) : VectorDatabaseLoader(source, kNotam) {
    // From here on requests for payloads can arrive, on any thread.
    registerPayloadGetter(this);
}

BaseDictionary* VDNotamsLoader::payloadForFeature(uint8_t loaderType, uint64_t identifier) {
    // Identifiers of other loaders may have the same numbers, so the type is checked before the
    // row is looked up.
    if (loaderType != static_cast<uint8_t>(kNotam)) return nullptr;
    try {
        // The bit for areas must be removed first, as no row would match with it.
        ProtobufMessage* message = readMessage(static_cast<int64_t>(identifier & ~areaBit));
        if (auto* notam = cast<Notam>(message)) return payloadOf(notam, (identifier & areaBit) != 0);
        if (auto* snowtam = cast<Snowtam>(message)) return payloadOf(snowtam);
        if (auto* ashtam = cast<Ashtam>(message)) return payloadOf(ashtam);
    } catch (const BaseException& damage) {
        // A damaged row is logged and then treated like one that is not there, so the caller only
        // has to expect null.
        damage.log();
    }
    return nullptr;
}

void VDNotamsLoader::pointElementCreated(VectorEngineElementData* element, BaseBuffer* feature, BaseString* className) {
    // Bounds the memory used. At 5000 entries the whole map is emptied before the next one is
    // added; a sign remembered earlier has no fallback until it is created again.
    constexpr std::size_t most = 5000;
    const std::lock_guard lock(mutex_);
    if (drawn_.size() == most) drawn_.clear();
    drawn_[element->objectId] = {className, feature};
}

ProtobufMessage* VDNotamsLoader::readMessage(int64_t rowId) {
    // Held until the message is parsed. The order is this lock first, then mutex_; code that took
    // them the other way round could deadlock with this method.
    const VDDatabaseSourceAbstract::ReadLock lock(source);
    BaseDictionary* metadata = orEmpty(source->getMetadata());
    BaseString* name = nameOfAreaTable(metadata);
    SQLWrapper* database = source->getDatabase();
    if (!name || !database) return nullptr;
    // Stays null if the query finds no row, which is how a missing row is told from a damaged one.
    BaseBuffer* blob = nullptr;
    const auto read = [&] {
        database->executeQuery(formatted("SELECT data FROM %S WHERE id=?", SQLWrapper::quotedIdentifier(name)), rowId,
                               &blob);
    };
    // When the attempts fail, the message remembered for the sign is used. Without one, the query
    // runs once more, this time outside of tryReading.
    if (!succeedsSoon([&] { return database->tryReading(read); })) {
        const std::lock_guard lockOfSigns(mutex_);
        // The remembered buffer holds the bare message, so it needs neither decompression nor the
        // Feature around it that a row has.
        if (const auto sign = drawn_.find(rowId); sign != drawn_.end())
            return ProtobufEngine::sharedInstance()->parseNewObject(sign->second.message, sign->second.className);
        read();
    }
    if (!blob) return nullptr;

    // Compression and class names are properties of the table, so both come from its metadata.
    BaseDictionary* table = metadata->dictionaryForKey(name);
    const auto* feature = parseProtobufMessage<VectorTile::Feature>(
        decompressOrThrow(blob, decompressionCode(table->stringForKey(metadataKey::compression))));
    // A feature stores only an index into the table's list of classes; the name found there
    // decides which type the attributes are parsed as.
    BaseString* className =
        table->arrayForKey("feature_protobuf_classes"_S)->stringAtIndex(feature->attribute_message_class);
    return className ? ProtobufEngine::sharedInstance()->parseNewObject(feature->attributes, className) : nullptr;
}
