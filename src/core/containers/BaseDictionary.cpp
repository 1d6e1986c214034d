/*
 * Keeps retained key and value pairs in a hash table that is read under a read lock and changed
 * under a write lock. store retains a new pair first, swaps it in with put and releases the old
 * pair after unlocking; setEntries does this for a batch. Getters convert a value under the lock
 * or hand it out through valueOf, which retains it there. Loops walk a held block, not the live
 * table, so their bodies can call back into the dictionary. The last part writes entries as text
 * in a syntax chosen by flags.
 */
#include "core/containers/BaseDictionary.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "core/containers/describeItems.h"
#include "core/geometry/BaseGeoPoint.h"
#include "core/logging/log.h"
#include "core/text/characters.h"
#include "core/values/BaseNumber.h"

using hashBlock::find;
using hashBlock::takeOut;

namespace {

// A negative count of decimals leaves the number unrounded.
BaseObject* degrees(double value, int decimals) {
    auto* number = BaseNumber::numberWithDouble(value, unitKind::Angle);
    return decimals < 0 ? number : BaseNumber::numberRoundedToDecimals(number->value(), decimals);
}

}  // namespace

BaseDictionary::BaseDictionary(uint32_t n) : HashTable(n) {}

BaseDictionary::BaseDictionary(const BaseGeoPoint& point) : BaseDictionary(2u) {
    setPointForKeys(point, "longitude"_S, "latitude"_S);
}

BaseDictionary* BaseDictionary::dictionaryWithEntries(const Entry* entries, uint32_t n) {
    auto* dictionary = make<BaseDictionary>(n);
    dictionary->initWithEntries(entries, n);
    return dictionary;
}

BaseDictionary* BaseDictionary::dictionaryWithKeysOfDictionary(BaseDictionary* source,
                                                               std::initializer_list<BaseString*> keys) {
    auto* dictionary = make<BaseDictionary>(static_cast<uint32_t>(keys.size()));
    dictionary->initWithKeysOfDictionary(source, keys);
    return dictionary;
}

BaseDictionary* BaseDictionary::dictionaryWithPoint(const BaseGeoPoint& point, BaseString* key1, BaseString* key2) {
    auto* dictionary = make<BaseDictionary>(2u);
    dictionary->setPointForKeys(point, key1, key2);
    return dictionary;
}

BaseDictionary* BaseDictionary::dictionaryWithObject(const char* key, BaseObject* value) { return Dict(key, value); }

BaseDictionary* BaseDictionary::dictionaryWithTwoObjects(const char* key1, BaseObject* value1, const char* key2,
                                                         BaseObject* value2) {
    return Dict(key1, value1, key2, value2);
}

BaseDictionary* BaseDictionary::dictionaryWithString(const char* key, const char* text) { return Dict(key, text); }

BaseDictionary* BaseDictionary::dictionaryWithStringAndObject(const char* key1, const char* text, const char* key2,
                                                              BaseObject* value) {
    return Dict(key1, text, key2, value);
}

// Takes no lock, because the dictionary is still unknown to other threads. Room for all n entries
// is made once, before the first find. The entries a=1, a=2 and b=null leave a count of 1 with
// a=1: the second a finds its slot taken, and b is skipped.
void BaseDictionary::initWithEntries(const Entry* entries, uint32_t n) {
    if (refusesWriting()) return;
    prepareWriting(n);
    for (const Entry& entry : std::span(entries, n)) {
        if (!entry.key || !entry.value) continue;
        // The copy is made before the search, so that the key looked up is the very one that the
        // table then retains.
        BaseImmutableObject* key = entry.key->immutableCopy();
        Entry* slot = find(block_, key);
        if (slot->key) continue;
        *slot = {retain(key), retain(entry.value)};
        ++block_->count;
    }
}

// A listed key that the source lacks gives a null value, which store treats as a removal, so no
// entry appears for it. A null source reads as the shared empty dictionary.
void BaseDictionary::initWithKeysOfDictionary(BaseDictionary* source, std::initializer_list<BaseString*> keys) {
    for (BaseString* key : keys) store(orEmpty(source)->valueOf(key), key);
}

void BaseDictionary::initWithStringPairs(std::initializer_list<std::pair<const char*, const char*>> pairs) {
    // Holds the boxed keys and texts until initWithEntries has retained them; the vector itself
    // stores bare pointers.
    BaseAutoreleaseInstance pool;
    std::vector<Entry> entries;
    for (const auto& [key, text] : pairs) entries.push_back({boxed(key), boxed(text)});
    initWithEntries(entries.data(), static_cast<uint32_t>(entries.size()));
}

// In the copying mode each value gets CopyValues in turn, so nested dictionaries are copied all
// the way down. The pool lets go of the temporary references once store has taken its own.
void BaseDictionary::initWithDictionary(CopyMode mode, BaseDictionary* source) {
    BaseAutoreleaseInstance pool;
    for (const auto& [key, value] : *source) store(mode == ShareValues ? value : value->copy(CopyValues), key);
}

// Reading

BaseObject* BaseDictionary::lockedValueOf(BaseImmutableObject* key) { return key ? find(block_, key)->value : nullptr; }

// The value is retained before the read lock ends. Otherwise another thread could remove and free
// it between the lookup and the retain.
BaseObject* BaseDictionary::valueOf(BaseImmutableObject* key) {
    LightMutex::ReadLock lock(lock_);
    return retainAutorelease(lockedValueOf(key));
}

// The pointer is valid only as long as the entry stays in place. containsKey can use this because
// it compares the result with null and never follows it.
BaseObject* BaseDictionary::borrowedObjectForKey(BaseImmutableObject* key) {
    LightMutex::ReadLock lock(lock_);
    return lockedValueOf(key);
}

// Plain values are read under the lock, so that the object needn't be kept alive.

int32_t BaseDictionary::intForKey(BaseImmutableObject* key, int32_t fallback) {
    LightMutex::ReadLock lock(lock_);
    return intValueOfObject(lockedValueOf(key), fallback);
}
int64_t BaseDictionary::longLongForKey(BaseImmutableObject* key, int64_t fallback) {
    LightMutex::ReadLock lock(lock_);
    return longLongValueOfObject(lockedValueOf(key), fallback);
}
double BaseDictionary::doubleForKey(BaseImmutableObject* key, double fallback, uint8_t unitKind) {
    LightMutex::ReadLock lock(lock_);
    return doubleValueOfObject(lockedValueOf(key), fallback, unitKind);
}
// The fallback stands in for a missing key only; a stored value is converted even when that gives
// false.
bool BaseDictionary::boolForKey(BaseImmutableObject* key, bool fallback) {
    LightMutex::ReadLock lock(lock_);
    BaseObject* value = lockedValueOf(key);
    return value ? boolValueOfObject(value) : fallback;
}

// The resulting string is used after the lock has ended, so the value comes from valueOf, which
// keeps it in the pool, and is not read under the lock as plain numbers are.
BaseString* BaseDictionary::stringForKey(BaseImmutableObject* key, BaseString* fallback) {
    return stringValueOfObject(valueOf(key), fallback);
}
// A value of another type counts as missing too, since the cast then gives null. The result may be
// the shared empty dictionary, which refuses writes.
BaseDictionary* BaseDictionary::dictionaryForKey(BaseImmutableObject* key) {
    return orEmpty(castToBaseDictionary(valueOf(key)));
}
BaseArray* BaseDictionary::arrayForKey(BaseImmutableObject* key) { return orEmpty(castToBaseArray(valueOf(key))); }

// The count only sizes the array. The walk takes its own view of the entries, so the two may
// differ when another thread writes in between.
BaseTypedArray<BaseImmutableObject>* BaseDictionary::allKeys() {
    auto* keys = make<BaseTypedArray<BaseImmutableObject>>(count());
    for (const auto& [key, value] : *this) keys->addObject(key);
    return keys;
}

// Keys that aren't strings are left out: the cast turns them into null, which addObject ignores.
BaseTypedArray<BaseString>* BaseDictionary::allKeysAsStrings() {
    auto* keys = make<BaseTypedArray<BaseString>>(count());
    for (const auto& [key, value] : *this) keys->addObject(castToBaseString(key));
    return keys;
}

BaseArray* BaseDictionary::allValues() {
    auto* values = make<BaseArray>(count());
    for (const auto& [key, value] : *this) values->addObject(value);
    return values;
}

// Writing: what leaves the dictionary is released after the lock.

bool BaseDictionary::refusesWriting() {
    // The first test lets ordinary counted dictionaries through without asking for the shared one.
    if (!isUncounted() || this != sharedEmptyDictionary()) return false;
    logError("The shared empty dictionary can't be written to");
    return true;
}

// Needs a prior prepareWriting for the room. The table takes over both references, even where an
// equal key was present, so the old key comes back along with the old value. For a new key the
// returned entry is empty.
BaseDictionary::Entry BaseDictionary::put(const Entry& retained) {
    Entry* slot = find(block_, retained.key);
    if (!slot->key) ++block_->count;
    return std::exchange(*slot, retained);
}

// Retaining happens before the lock and releasing after it, so that no destructor runs while the
// lock is held. A null value is passed to removeKey before the check for the shared empty
// dictionary, so removing from that one is no error.
KeyValueSetResult BaseDictionary::store(BaseObject* value, BaseImmutableObject* key) {
    if (!key) return KeyValueSetResult::Invalid;
    if (!value) return removeKey(key);
    if (refusesWriting()) return KeyValueSetResult::Invalid;
    const Entry added = {retain(key->immutableCopy()), retain(value)};
    Entry replaced;
    {
        LightMutex::WriteLock lock(lock_);
        prepareWriting(1);
        replaced = put(added);
    }
    if (!replaced.key) return KeyValueSetResult::Added;
    // The comparison needs the old value alive, so it must come before releaseSlot. The new object
    // is in the table by now even when the result is Unchanged.
    const bool isUnchanged = reportsUnchanged_ && objectsAreEqual(replaced.value, value);
    releaseSlot(replaced);
    return isUnchanged ? KeyValueSetResult::Unchanged : KeyValueSetResult::Replaced;
}

KeyValueSetResult BaseDictionary::removeKey(BaseImmutableObject* key) {
    Entry removed;
    {
        LightMutex::WriteLock lock(lock_);
        // Looks before preparing, so that a missing key costs no work on the block.
        if (!find(block_, key)->key) return KeyValueSetResult::Unchanged;
        prepareWriting(0);
        // The slot is searched again because prepareWriting may have put another block in place,
        // which would leave an earlier slot pointer stale.
        removed = takeOut(block_, find(block_, key));
    }
    releaseSlot(removed);
    return KeyValueSetResult::Removed;
}

KeyValueSetResult BaseDictionary::setDoubleForKey(double value, BaseImmutableObject* key, uint8_t unitKind) {
    // NaN turns into null, and store removes the key for null.
    return store(std::isnan(value) ? nullptr : BaseNumber::numberWithDouble(value, unitKind), key);
}

KeyValueSetResult BaseDictionary::setPointForKeys(const BaseGeoPoint& point, BaseString* key1, BaseString* key2,
                                                  int decimals) {
    const auto first = store(degrees(point.longitude, decimals), key1);
    const auto second = store(degrees(point.latitude, decimals), key2);
    // With key1 new and key2 already present, the stores give Added and Replaced, and the result
    // is Replaced.
    const bool areNew = first == KeyValueSetResult::Added && second == KeyValueSetResult::Added;
    return areNew ? KeyValueSetResult::Added : KeyValueSetResult::Replaced;
}

// Entries with a null value are skipped here and don't remove their key. Take a dictionary with
// a=1 and the entries a=2, b=3, b=4: the count goes from 1 to 2, so 1 is returned, and b ends as
// 4.
uint32_t BaseDictionary::setEntries(const Entry* entries, uint32_t n) {
    if (n == 0 || refusesWriting()) return 0;
    std::vector<Entry> added;
    added.reserve(n);
    for (const Entry& entry : std::span(entries, n))
        if (entry.key && entry.value) added.push_back({retain(entry.key->immutableCopy()), retain(entry.value)});
    if (added.empty()) return 0;

    uint32_t newKeys;
    {
        LightMutex::WriteLock lock(lock_);
        prepareWriting(static_cast<uint32_t>(added.size()));
        const uint32_t before = block_->count;
        // The vector is reused: each new pair moves into the table and what it displaced takes its
        // place, an empty entry for a new key. After the lock the vector holds just what must be
        // released.
        for (Entry& entry : added) entry = put(entry);
        newKeys = block_->count - before;
    }
    for (const Entry& replaced : added) releaseSlot(replaced);
    return newKeys;
}

uint32_t BaseDictionary::addEntriesFromDictionary(BaseDictionary* source) {
    if (!source) return 0;
    std::vector<Entry> entries;
    // The iterator is declared outside the loop on purpose: it holds the source's block, and with
    // it the collected pointers, until setEntries has retained them. No lock of the source is held
    // by then, so the source may even be this dictionary.
    BaseDictionaryIterator entry(source->heldBlock());
    for (; entry != std::default_sentinel; ++entry) entries.push_back(*entry);
    return setEntries(entries.data(), static_cast<uint32_t>(entries.size()));
}

// Looks up twice, once before the factory runs and once under the write lock, since another thread
// or the factory itself may have stored the key in between. A null from the factory is returned
// and not stored.
BaseObject* BaseDictionary::objectForKeyCreating(BaseImmutableObject* key,
                                                 const std::function<BaseObject*()>& factory) {
    if (!key) return nullptr;
    if (BaseObject* known = valueOf(key)) return known;
    if (refusesWriting()) return nullptr;
    // Declared before the lock and therefore destroyed after it, so temporary objects, among them
    // a value that lost the race, are let go without the lock. Whatever is returned must pass
    // through keep to outlive this pool.
    BaseAutoreleaseInstance pool;
    BaseObject* made = factory();
    if (!made) return nullptr;
    key = key->immutableCopy();

    LightMutex::WriteLock lock(lock_);
    if (BaseObject* known = find(block_, key)->value) return pool.keep(known);
    prepareWriting(1);
    // The entry that put returns can be ignored: the search just above found no value, so nothing
    // was displaced.
    put({retain(key), retain(made)});
    return pool.keep(made);
}

// Gives null where the key already holds something of another type; that value stays as it is.
BaseDictionary* BaseDictionary::dictionaryForKeyCreating(BaseImmutableObject* key) {
    return castToBaseDictionary(objectForKeyCreating(key, [] { return make<BaseDictionary>(); }));
}

BaseArray* BaseDictionary::arrayForKeyCreating(BaseImmutableObject* key) {
    return castToBaseArray(objectForKeyCreating(key, [] { return make<BaseArray>(); }));
}

uint32_t BaseDictionary::removeObjectsPassingTest(const std::function<bool(BaseImmutableObject*, BaseObject*)>& test) {
    // The entries taken out bring their references along, so each one has to be released here.
    const std::vector<Entry> removed =
        takeOutPassing([&test](const Entry& entry) { return test(entry.key, entry.value); });
    for (const Entry& entry : removed) releaseSlot(entry);
    return static_cast<uint32_t>(removed.size());
}

uint32_t BaseDictionary::removeAllObjectsCalling(
    const std::function<void(BaseImmutableObject*, BaseObject*)>& callback) {
    Block* removed = takeOutAll();
    if (!removed) return 0;
    const uint32_t count = removed->count;
    // The iterator takes charge of the detached block and is needed even without a callback, to
    // drop it at the end. The callback may write to the dictionary, as the walk no longer touches
    // its table.
    BaseDictionaryIterator entry(removed);
    for (; callback && entry != std::default_sentinel; ++entry) callback(entry->key, entry->value);
    return count;
}

// As an object

bool BaseDictionary::isEqualTyped(BaseObject* other) {
    auto* dictionary = static_cast<BaseDictionary*>(other);
    if (count() != dictionary->count()) return false;
    BaseAutoreleaseInstance pool;
    for (const auto& [key, value] : *this) {
        BaseObject* theirs = dictionary->valueOf(key);
        if (!theirs || !objectsAreEqual(value, theirs)) return false;
    }
    return true;
}

BaseObject* BaseDictionary::copy(CopyMode mode) {
    auto* result = make<BaseDictionary>(count());
    result->initWithDictionary(mode, this);
    return result;
}

void BaseDictionary::checkIntegrity() {
    for (const auto& [key, value] : *this) {
        key->checkIntegrity();
        value->checkIntegrity();
    }
}

namespace {

struct DictionarySyntax {
    describe::Brackets brackets;
    std::string_view keyValueSeparator;
};

// Indexed by the syntax bits of the flags, so the rows must stay in the order of those values,
// with a row for each value that the mask can give.
constexpr DictionarySyntax syntaxes[] = {
    {{"DICTIONARY (", ")", ","}, "->"},
    {{"{", "}", ","}, ":"},
    {{"{", "}", ","}, "="},
    {{"<dict>", "</dict>", ""}, ""},
    {{"{", "}", ","}, ":"},
    {{"Dict(", ")", ","}, ","},
    {{"", "", ""}, ""},
    {{"", "", ","}, "->"},
};

// Only string keys that are identifiers can stand bare. In Lua the key zoom is written as it is,
// while "my key" or the number 3 goes between square brackets. JSON turns other keys into text
// first, and needs the Relaxed flag for bare words.
void appendKey(InlineTextBuffer& text, BaseImmutableObject* key, uint32_t flags) {
    BaseString* string = castToBaseString(key);
    BaseString* name = string ? string : str(describe::textOf(key, flags));
    const auto isBareWord = [string] { return string && characters::isIdentifier(string->view()); };
    switch (flags & describe::SyntaxMask) {
        case describe::JSON:
            if ((flags & describe::Relaxed) && isBareWord()) return text.appendString(name);
            return describe::append(text, name, describe::JSON);
        case describe::Lua:
            if (isBareWord()) return text.appendString(name);
            text.appendByte('[');
            // A string key drops the caller's other flags here; other keys keep them.
            describe::append(text, key, string ? describe::Lua : flags);
            return text.appendByte(']');
        case describe::PropertyList:
            text.append("<key>");
            text.appendString(name);
            return text.append("</key>");
        case describe::Source:
            return describe::append(text, key, describe::Source);
        default:
            text.appendString(name);
    }
}

/// "<key>value</key>", but a value that brings the element of its key along stands as it is.
void appendElement(InlineTextBuffer& text, BaseImmutableObject* key, std::string_view value) {
    const std::string name = describe::textOf(key, describe::Display);
    if (value.empty()) return text.append("<" + name + "/>");
    // The closing bracket is part of the comparison, so for the key "point" a value that starts
    // with "<points>" is still wrapped.
    if (value.starts_with("<" + name + ">")) return text.append(value);
    text.append("<" + name + ">");
    text.append(value);
    text.append("</" + name + ">");
}

}  // namespace

BaseString* BaseDictionary::description(uint32_t flags) {
    InlineTextBuffer text;
    appendDescription(text, flags);
    return text.toString();
}

bool BaseDictionary::appendDescription(InlineTextBuffer& text, uint32_t flags) {
    const DictionarySyntax& syntax = syntaxes[flags & describe::SyntaxMask];
    const auto appendValue = [&](InlineTextBuffer& out, BaseObject* value) {
        // A dictionary that holds itself would otherwise be described without end.
        if (value == this) return out.append("[self reference detected]");
        describe::append(out, value, flags);
    };
    describe::ItemWriter writer(text, syntax.brackets, flags);
    for (const auto& entry : *this) {
        writer.add([&](InlineTextBuffer& out) {
            if ((flags & describe::SyntaxMask) == describe::XMLElements) {
                // The value goes to a buffer of its own first, because appendElement chooses the
                // form of the element by the finished text.
                InlineTextBuffer value;
                appendValue(value, entry.value);
                return appendElement(out, entry.key, value.view());
            }
            // Applies to both sides of the separator: with "->" the result is "zoom -> 9", or
            // "zoom->9" when compact.
            const std::string_view blank = flags & describe::Compact ? "" : " ";
            appendKey(out, entry.key, flags);
            out.append(blank);
            out.append(syntax.keyValueSeparator);
            out.append(blank);
            appendValue(out, entry.value);
        });
    }
    writer.finish(this);
    return true;
}

BaseDictionary* sharedEmptyDictionary() {
    static BaseDictionary* const empty = [] {
        auto* dictionary = new BaseDictionary();
        // refusesWriting recognizes the shared dictionary by this state first; a counted one would
        // accept writes.
        dictionary->makeUncounted();
        return dictionary;
    }();
    return empty;
}

BaseDictionaryKeyIterator::BaseDictionaryKeyIterator(BaseDictionary* dictionary) {
    for (const auto& entry : *orEmpty(dictionary)) {
        // The walk holds its block only until the loop ends, while the entries are used for as
        // long as this object lives, so each needs references of its own.
        retainSlot(entry);
        entries_.push_back(entry);
    }
    // The order of equal elements is left open by std::sort, which doesn't matter because the keys
    // of a dictionary are unique.
    std::sort(entries_.begin(), entries_.end(),
              [](const auto& a, const auto& b) { return compareObjects(a.key, b.key) < 0; });
}

BaseDictionaryKeyIterator::~BaseDictionaryKeyIterator() {
    for (const auto& entry : entries_) releaseSlot(entry);
}
