/*
 * Turns numbers with units into text and back, using one locked registry of unit and format names.
 * For output, a format name is first resolved to its text or function; then the part for numbers
 * or for NaN is chosen, the unit is settled and the value scaled, and the format is printed piece
 * by piece. For input, a number is scanned and the rest looked up as a unit, which scales the
 * value to its base. Both directions use the same unit table, so an alias works in formats and in
 * parsed texts alike.
 */
#include "core/values/UnitText.h"

#include <charconv>
#include <cmath>
#include <map>

#include "core/text/InlineTextBuffer.h"
#include "core/text/characters.h"
#include "core/text/numberText.h"
#include "core/threads/LightMutex.h"

namespace {

struct RegisteredFormat {
    uint8_t unitKind;
    Retained<BaseString> formatText;  // null: the function makes the text
    std::function<BaseString*(double)> formatFunction;
};

/// The names that formats and texts may use. Never destroyed: threads format while the library is unloaded.
struct NameTables {
    // Guards both maps: look-ups share it, registrations hold it alone.
    LightMutex lock;
    std::map<std::string, NamedUnit, std::less<>> units;
    std::map<std::string, RegisteredFormat, std::less<>> formats;

    static NameTables& shared() {
        static NameTables& tables = *new NameTables();
        return tables;
    }

private:
    // Runs while the static in shared() is being initialised, when no other thread can reach the
    // tables, so it takes no lock.
    NameTables() {
        for (uint8_t kind = unitKind::Mass; kind <= unitKind::Other; ++kind)
            for (const Unit& unit : unitsOfKind(kind)) addUnit({kind, &unit});
    }
    void addUnit(const NamedUnit& named) {
        // A later unit with the same name replaces the earlier one.
        units.insert_or_assign(std::string(named.unit->symbol), named);
        std::string_view aliases = named.unit->aliases;
        while (!aliases.empty()) {
            const std::size_t end = std::min(aliases.find(','), aliases.size());
            units.insert_or_assign(std::string(aliases.substr(0, end)), named);
            // The last alias has no comma after it, so the step is limited to what is left:
            // "ab,cd" loses 3 characters, then 2.
            aliases.remove_prefix(std::min(end + 1, aliases.size()));
        }
    }
};

constexpr std::string_view defaultFormat = "%.15g []|-";
constexpr std::size_t longestFormat = 31;

}  // namespace

// An unknown name gives the first scalar unit, never a null one, so callers test the kind to see
// whether the name was found.
NamedUnit unitForName(std::string_view name) {
    NameTables& tables = NameTables::shared();
    LightMutex::ReadLock lock(tables.lock);
    const auto known = tables.units.find(name);
    return known == tables.units.end() ? NamedUnit{unitKind::Scalar, &unitsOfKind(unitKind::Scalar).front()}
                                       : known->second;
}

void registerUnitAlias(std::string_view alias, const NamedUnit& unit) {
    NameTables& tables = NameTables::shared();
    LightMutex::WriteLock lock(tables.lock);
    // Replaces a unit that already has this name. The table keeps only the pointer to the unit,
    // which must therefore outlive it.
    tables.units.insert_or_assign(std::string(alias), unit);
}

void registerFormat(BaseString* name, uint8_t unitKind, BaseString* formatText,
                    std::function<BaseString*(double)> formatFunction) {
    NameTables& tables = NameTables::shared();
    LightMutex::WriteLock lock(tables.lock);
    tables.formats.insert_or_assign(std::string(name->view()),
                                    RegisteredFormat{unitKind, formatText, std::move(formatFunction)});
}

uint8_t registeredFormatForKey(BaseString* name, BaseString** formatText) {
    NameTables& tables = NameTables::shared();
    LightMutex::ReadLock lock(tables.lock);
    const auto known = tables.formats.find(orEmpty(name)->view());
    const bool isKnown = known != tables.formats.end();
    // Retained while the lock is held, since another thread may replace the format as soon as it
    // is released.
    if (formatText) *formatText = isKnown ? BaseObject::retainAutorelease(known->second.formatText.get()) : nullptr;
    return isKnown ? known->second.unitKind : uint8_t{unitKind::Scalar};
}

BaseString* unitSymbolForKind(uint8_t kind) { return kind == unitKind::Scalar ? nullptr : str(unitSymbol(kind)); }

// Values to text

namespace {

/// The unit that a format names in brackets; scalar for none. One letter alone is no name.
NamedUnit unitInBrackets(std::string_view format) {
    const std::size_t open = format.find('[');
    if (open == std::string_view::npos) return unitForName("");
    std::string_view name = format.substr(open + 1);
    if (name.starts_with('?')) name.remove_prefix(1);
    name = name.substr(0, name.find(']'));
    // "[?km]" gives "km", while "[m]" counts as naming no unit and leaves the choice to the
    // caller.
    return unitForName(name.size() < 2 ? "" : name);
}

/// Prints "%08.3f" and the like. Whatever has another form stays as it stands, so that no format reaches memory.
void appendConversion(InlineTextBuffer& text, std::string_view conversion, double value) {
    std::size_t position = 1;
    const auto skip = [&](std::string_view characters) {
        const std::size_t start = position;
        while (position < conversion.size() && characters.find(conversion[position]) != std::string_view::npos)
            ++position;
        return conversion.substr(start, position - start);
    };
    constexpr std::string_view digits = "0123456789";
    skip("-+ #0");
    // Width and precision may have two digits each, which bounds the length of the printed text.
    const bool hasShortWidth = skip(digits).size() <= 2;
    std::string_view precision;
    if (position < conversion.size() && conversion[position] == '.') {
        ++position;
        precision = skip(digits);
    }
    if (position < conversion.size() && conversion[position] == 'l') ++position;
    // Only the final letter may be left here. "%08.3f" passes; "%*f" stops at the star and "%123f"
    // has too wide a field, so both are copied as they stand.
    if (position + 1 != conversion.size() || !hasShortWidth || precision.size() > 2) return text.append(conversion);
    std::string shown = numberText::printed(conversion, value);
    // Rounding can leave a sign on nothing: -0.001 with "%.2f" prints "-0.00", which becomes
    // "0.00". The letters i and n keep "-inf" and "-nan" out of this.
    const bool isMinusZero = std::signbit(value) && shown.find_first_of("123456789in") == std::string::npos;
    text.append(isMinusZero ? numberText::printed(conversion, 0) : shown);
}

BaseString* printed(std::string_view format, double value, std::string_view symbol) {
    InlineTextBuffer text;
    for (std::size_t i = 0; i < format.size();) {
        if (format.substr(i).starts_with("%%")) {
            text.appendByte('%');
            i += 2;
        } else if (format[i] == '%') {
            // Takes everything up to the next conversion letter, so in "100% of" the piece "% of"
            // goes to appendConversion, which copies it unchanged.
            const std::size_t letter = format.find_first_of("fFeEaAgG", i);
            if (letter == std::string_view::npos) {
                text.append(format.substr(i));
                break;
            }
            appendConversion(text, format.substr(i, letter + 1 - i), value);
            i = letter + 1;
        } else if (const std::size_t close = format[i] == '[' ? format.find(']', i) : std::string_view::npos;
                   close != std::string_view::npos) {
            // A question mark converts the value to the unit but hides the symbol.
            if (format[i + 1] != '?') text.append(symbol);
            i = close + 1;
        } else {
            text.appendByte(format[i++]);
        }
    }
    return text.toString();
}

}  // namespace

BaseString* formatDoubleWithUnits(BaseString* format, double value, uint8_t unitKind, const Unit* unit) {
    std::string text(format ? format->view() : defaultFormat);
    // A format that is a bare identifier is a registered name, not a pattern.
    if (characters::isIdentifier(text)) {
        std::function<BaseString*(double)> function;
        {
            // The lock ends with this block, after text and function are copied out, so that the
            // function may itself format or register without blocking on it.
            NameTables& tables = NameTables::shared();
            LightMutex::ReadLock lock(tables.lock);
            const auto known = tables.formats.find(text);
            // A format registered for another kind of unit is passed over in favour of the
            // default.
            const bool isOfKind = known != tables.formats.end() && known->second.unitKind == unitKind;
            text = isOfKind && known->second.formatText ? known->second.formatText->view() : defaultFormat;
            if (isOfKind && !known->second.formatText) function = known->second.formatFunction;
        }
        if (function) return function(value);
    }
    // Checked after the look-up, so that registered texts are held to the limit too; it counts
    // both sides of the bar.
    if (text.size() > longestFormat) text = defaultFormat;
    // With "%.1f [km]|none" a number uses "%.1f [km]" and NaN gives "none". Without a bar NaN goes
    // through the same pattern as numbers.
    if (const std::size_t bar = text.find('|'); bar != std::string::npos)
        text = std::isnan(value) ? text.substr(bar + 1) : text.substr(0, bar);

    const NamedUnit named = unitInBrackets(text);
    // The unit in brackets wins over the one passed in. With neither, the value stays unscaled and
    // takes the symbol of its kind's first unit.
    if (named.kind != unitKind::Scalar) unit = named.unit;
    if (unit)
        value *= unit->fromBase;
    else
        unit = &unitsOfKind(unitKind).front();
    return printed(text, value, unit->symbol);
}

// Text to values

bool parseDoubleWithUnit(std::string_view text, double& value, uint8_t& kind) {
    // Set before anything can fail, so the kind is defined even when no number is found; the value
    // is not written then.
    kind = unitKind::Scalar;
    const auto number = numberText::scanDouble(text);
    if (!number) return false;
    value = number->value;
    text.remove_prefix(number->length);
    if (text.empty()) return true;
    // Lets "5 km", "5_km" and "5km" all look up "km".
    text.remove_prefix(std::min(text.find_first_not_of("_ "), text.size()));
    const NamedUnit named = unitForName(text);
    kind = named.kind;
    value *= named.unit->toBase;
    // Text after the number that is no known unit makes the whole parse fail, although the value
    // has been written by then.
    return kind != unitKind::Scalar;
}

BaseNumber* numberFromString(std::string_view text) {
    const auto integer = numberText::scanInteger(text, 0);
    // Integers are tried first, as a double would lose digits above 2^53. In "12.5" the integer
    // ends after 2 of 4 characters, so it is read as a double.
    if (integer && integer->length == text.size()) return BaseNumber::numberWithInteger(integer->value);
    double value;
    uint8_t kind;
    return parseDoubleWithUnit(text, value, kind) ? BaseNumber::numberWithDouble(value, kind) : nullptr;
}
