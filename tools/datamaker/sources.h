#pragma once

#include <stdexcept>
#include <string>
#include <vector>

#include "core/geometry/BaseGeoPoint.h"

/// A source file that is missing or malformed.
class SourceError : public std::runtime_error {
public:
    /// The place is the file, with the line or feature where that is known.
    SourceError(const std::string& place, const std::string& fault) : runtime_error(place + ": " + fault) {}
};

std::string contentsOfSource(const std::string& path);

/// A line of a file whose values are separated by tabs. What isn't there, or no number, throws a `SourceError`.
class TableRow {
public:
    TableRow(std::string place, std::string_view line);

    std::size_t size() const { return cells.size(); }
    const std::string& text(std::size_t column) const;
    double number(std::size_t column) const;
    /// The latitude, and in the next column the longitude.
    BaseGeoPoint position(std::size_t column) const;
    [[noreturn]] void reject(const std::string& fault) const { throw SourceError(place, fault); }

private:
    std::string place;
    std::vector<std::string> cells;
};

/// Without the lines that begin with "#".
std::vector<TableRow> readTable(const std::string& path);
