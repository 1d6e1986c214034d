#pragma once

#include "core/values/SmartEnum.h"
#include "vectordataengine/styles/Style.h"

class BaseSet;

/// Turns the nested tables of one section of the sheet into a flat list of finished styles.
///
/// Lives for that one job. It throws when the section filters by the fields of a class that doesn't exist, or by a
/// pattern that is no regular expression.
class StyleCompiler {
public:
    using Style = VEStyleFactory::Style;

    /// The message class gives field names and enumerations their meaning.
    explicit StyleCompiler(BaseString* className) : className_(className) {}

    /// The leaves of the section, depth first.
    BaseTypedArray<Style>* readStyles(BaseDictionary* section);
    /// Replaces what the sheet wrote by what readers and filters need. A malformed filter is logged and ends the work.
    void finishStyle(BaseDictionary* keys);

private:
    void flattenStyles(BaseObject* table, BaseDictionary* parent, BaseTypedArray<Style>* leaves);
    Style* finished(Style* style);
    void compileColorVariants(BaseDictionary* keys);
    void compileSubStyles(BaseDictionary* keys);
    void compileFieldMask(BaseDictionary* keys);
    bool compileCriteria(BaseDictionary* keys);
    bool compileRanges(BaseDictionary* keys);
    /// Null for a value that can be none.
    BaseObject* criterion(BaseString* field, BaseObject* value);
    BaseObject* patternCriterion(BaseString* field, BaseString* pattern);
    BaseDictionary* enumeratorsOf(BaseString* field) const;

    BaseString* const className_;
    /// For each field and pattern the enumerators that match. Every leaf inherits the patterns above it, and each
    /// pattern has to be tried on hundreds of names: so that is done only once.
    BaseDictionary* const expandedPatterns_ = Dict();
};
