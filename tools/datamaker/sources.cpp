/*
 * Loads whole files and splits tab-separated ones into rows that remember their file and line, so
 * that a bad cell, found only when it is converted, can still be located.
 */
#include "datamaker/sources.h"

#include <cmath>
#include <sstream>

#include "core/io/BaseFile.h"
#include "core/text/numberText.h"
#include "core/values/BaseMutableBuffer.h"

std::string contentsOfSource(const std::string& path) {
    BaseAutoreleaseInstance pool;
    BaseBuffer* contents = BaseFile::contentsAtPath(str(path));
    if (!contents) throw SourceError(path, "can't be read");
    return std::string(contents->view());
}

// Starting from one cell, n tabs give n + 1 cells: an empty line has a single empty one.
TableRow::TableRow(std::string place, std::string_view line) : place(std::move(place)), cells(1) {
    for (const char character : line) {
        if (character == '\t')
            cells.emplace_back();
        else
            cells.back() += character;
    }
}

const std::string& TableRow::text(std::size_t column) const {
    if (column >= cells.size()) reject("column " + std::to_string(column + 1) + " is missing");
    return cells[column];
}

double TableRow::number(std::size_t column) const {
    const auto scanned = numberText::scanDouble(text(column));
    // The number must fill the whole cell, so "12x" is rejected instead of passing as 12.
    if (!scanned || scanned->length != text(column).size() || !std::isfinite(scanned->value))
        reject("\"" + text(column) + "\" is no number");
    return scanned->value;
}

BaseGeoPoint TableRow::position(std::size_t column) const {
    // The point takes longitude first, the table has latitude first.
    const BaseGeoPoint point{number(column + 1), number(column)};
    if (std::abs(point.longitude) > 180 || std::abs(point.latitude) > 90) reject("the position is not on the Earth");
    return point;
}

std::vector<TableRow> readTable(const std::string& path) {
    std::vector<TableRow> rows;
    std::istringstream lines(contentsOfSource(path));
    std::string line;
    // Skipped lines count too, which keeps the reported numbers true to the file.
    for (int number = 1; std::getline(lines, line); ++number)
        if (!line.starts_with('#')) rows.emplace_back(path + ", line " + std::to_string(number), line);
    return rows;
}
