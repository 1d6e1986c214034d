-- Makes the table of countries. Run in the folder of its data.
CREATE TABLE countries (code TEXT PRIMARY KEY, name TEXT NOT NULL) WITHOUT ROWID; -- ISO 3166, two letters
.separator "\t"
.import "| grep -v '^#' iso3166.tab" countries
