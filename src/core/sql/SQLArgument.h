#pragma once

#include <cmath>
#include <limits>
#include <span>
#include <string_view>
#include <variant>

#include "core/containers/BaseDictionary.h"
#include "core/sql/SQLStatement.h"

class BaseBuffer;
class BaseDate;
class BaseNumber;

/// One column of the row that a statement stands at.
class SQLColumn {
public:
    SQLColumn(SQLStatement& statement, int index) : statement_(statement), index_(index) {}

    bool isNull() const;
    int64_t integer() const;
    double real() const;  ///< NaN for NULL
    // As objects; null for NULL. Numbers know the unit that the column was declared with.
    BaseString* string() const;
    BaseNumber* number() const;
    BaseBuffer* buffer() const;  ///< the bytes of a text too
    BaseDate* date() const;
    BaseObject* object() const;  ///< of the class that suits the value

private:
    int type() const;

    SQLStatement& statement_;
    const int index_;
};

/// A place for what a query finds.
struct SQLOutput {
    enum Kind : uint8_t {
        Column,
        Row,      ///< a dictionary of the single row
        Rows,     ///< an array of such dictionaries
        Strings,  ///< an array of the single column's values
        Numbers,
        InsertedRowId,
        ChangedRows,
    };

    Kind kind;
    void* place;  ///< the variable, or a collection that was given
    void (*storeColumn)(void* place, const SQLColumn& column) = nullptr;
    /// Puts a new collection into the variable.
    BaseObject* (*makeCollection)(void* place) = nullptr;

    bool takesOneRow() const { return kind == Column || kind == Row; }
    bool isArray() const { return kind == Rows || kind == Strings || kind == Numbers; }
    BaseObject* collection() const { return makeCollection ? makeCollection(place) : static_cast<BaseObject*>(place); }
};

/// A value for a "?" of a statement, where text and bytes are those of the caller, or a place for results.
using SQLArgument =
    std::variant<std::monostate, int64_t, double, std::string_view, std::span<const uint8_t>, SQLOutput>;

/// Given as an output, receives the id of the row that was inserted.
struct SQLInsertedRowId {
    int64_t* id;
};
/// Given as an output, receives the number of rows that were changed.
struct SQLChangedRows {
    int32_t* count;
};

namespace sqlArgument {

SQLArgument fromObject(BaseObject* object);

/// The class of the object that a variable holds, or void.
template <class T>
struct Held {
    using Object = void;
};
template <class T>
struct Held<T*> {
    using Object = T;
};
template <class T>
struct Held<Retained<T>> {
    using Object = T;
};

/// What a query fills an object of that class with. Everything but a collection takes a column.
template <class Object>
constexpr SQLOutput::Kind kindFor() {
    if constexpr (std::is_void_v<Object>)
        return SQLOutput::Column;
    else if constexpr (std::is_base_of_v<BaseDictionary, Object>)
        return SQLOutput::Row;
    else if constexpr (std::is_same_v<BaseTypedArray<BaseString>, Object>)
        return SQLOutput::Strings;
    else if constexpr (std::is_same_v<BaseTypedArray<BaseNumber>, Object>)
        return SQLOutput::Numbers;
    else if constexpr (std::is_base_of_v<BaseArray, Object>)
        return SQLOutput::Rows;
    else
        return SQLOutput::Column;
}

template <class Object>
Object* objectFrom(const SQLColumn& column) {
    if constexpr (std::is_same_v<Object, BaseString>)
        return column.string();
    else if constexpr (std::is_same_v<Object, BaseNumber>)
        return column.number();
    else if constexpr (std::is_same_v<Object, BaseBuffer>)
        return column.buffer();
    else if constexpr (std::is_same_v<Object, BaseDate>)
        return column.date();
    else
        return column.object();
}

template <class T>
void storeColumn(void* place, const SQLColumn& column) {
    T& variable = *static_cast<T*>(place);
    if constexpr (std::is_same_v<T, bool>)
        variable = column.integer() != 0;
    else if constexpr (std::is_floating_point_v<T>)
        variable = static_cast<T>(column.real());
    else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>)
        variable = static_cast<T>(column.integer());
    else
        variable = objectFrom<typename Held<T>::Object>(column);
}

template <class T>
BaseObject* makeCollection(void* place) {
    auto* made = make<typename Held<T>::Object>();
    *static_cast<T*>(place) = made;
    return made;
}

template <class T>
SQLOutput output(T* variable) {
    constexpr SQLOutput::Kind kind = kindFor<typename Held<T>::Object>();
    if constexpr (kind == SQLOutput::Column) {
        return {kind, variable, &storeColumn<T>};
    } else {
        *variable = nullptr;  // what it is when no row comes
        return {kind, variable, nullptr, &makeCollection<T>};
    }
}

/// Values are inputs; pointers to variables, and collections, are outputs.
template <class T>
SQLArgument from(const T& value) {
    using Object = typename Held<std::decay_t<T>>::Object;
    if constexpr (std::is_same_v<T, std::nullptr_t>) {
        return {};
    } else if constexpr (std::is_same_v<T, SQLInsertedRowId>) {
        return SQLOutput{SQLOutput::InsertedRowId, value.id};
    } else if constexpr (std::is_same_v<T, SQLChangedRows>) {
        return SQLOutput{SQLOutput::ChangedRows, value.count};
    } else if constexpr (std::is_integral_v<T> || std::is_enum_v<T>) {
        return static_cast<int64_t>(value);
    } else if constexpr (std::is_floating_point_v<T>) {
        return std::isnan(value) ? SQLArgument() : static_cast<double>(value);
    } else if constexpr (std::is_convertible_v<const T&, BaseObject*>) {
        if constexpr (kindFor<Object>() == SQLOutput::Column)
            return fromObject(value);
        else
            return SQLOutput{kindFor<Object>(), static_cast<BaseObject*>(value)};
    } else if constexpr (std::is_convertible_v<const T&, const char*>) {
        const char* text = value;
        return text ? std::string_view(text) : SQLArgument();
    } else if constexpr (std::is_convertible_v<const T&, std::string_view>) {
        return std::string_view(value);
    } else {
        return output(value);
    }
}

}  // namespace sqlArgument
