#pragma once

#include <string_view>

/// Outline of New Zealand: latitudes and longitudes, one pair after another.
#define NEW_ZEALAND                                                                             \
    "[-47.34627, 167.21191, -47.36859, 167.90405, -46.83765, 168.67310, -46.67959, 169.79370, " \
    "-46.08847, 170.50781, -45.88236, 170.93628, -44.48083, 171.40869, -43.94537, 172.57324, "  \
    "-43.98491, 173.11157, -43.69171, 173.29834, -43.42899, 172.89185, -43.07691, 173.17749, "  \
    "-42.85986, 173.56201, -41.48389, 174.55078, -41.69753, 175.24292, -41.37681, 176.03943, "  \
    "-40.11589, 177.01172, -39.56335, 177.24792, -39.33430, 177.12158, -39.16840, 177.28088, "  \
    "-39.12154, 177.75879, -39.33430, 177.85217, -39.07891, 178.06641, -39.02772, 177.93457, "  \
    "-38.72838, 178.01147, -38.71766, 178.15155, -38.47294, 178.41248, -37.94203, 178.44269, "  \
    "-37.66426, 178.62122, -37.51408, 178.30811, -37.50755, 177.95929, -37.65121, 177.69012, "  \
    "-37.93987, 177.39349, -37.92903, 177.13806, -37.59030, 176.25641, -37.18001, 176.36078, "  \
    "-36.38370, 175.88562, -35.92020, 175.38849, -35.08620, 174.30908, -34.69872, 173.44666, "  \
    "-34.27764, 173.00171, -34.40918, 172.50183, -35.08171, 172.99622, -35.29719, 172.94128, "  \
    "-36.47652, 173.97949, -37.25001, 174.53979, -37.85100, 174.65515, -38.70909, 174.45190, "  \
    "-39.03839, 173.73230, -39.45528, 173.64441, -39.70930, 173.97400, -39.98343, 174.88586, "  \
    "-40.41559, 175.12207, -40.89068, 174.73206, -40.94049, 174.46289, -40.54929, 173.95752, "  \
    "-40.98612, 173.46863, -41.12281, 173.21594, -40.74101, 173.05115, -40.50336, 173.07312, "  \
    "-40.44068, 172.62268, -40.62855, 172.22168, -40.90313, 171.96899, -41.36650, 171.90857, "  \
    "-41.62160, 171.72180, -41.72828, 171.35925, -42.36057, 171.11206, -42.86993, 170.61768, "  \
    "-43.22719, 169.92554, -43.63806, 169.16748, -43.90383, 168.79395, -43.96712, 168.27759, "  \
    "-45.04054, 166.94824, -45.57752, 166.45935, -45.96070, 166.30005, -46.28433, 166.58020, "  \
    "-46.32986, 167.28333, -46.31089, 167.54150, -46.51541, 167.68433, -46.78314, 167.48108, "  \
    "-47.34627, 167.21191]"

/// Every way to write a position, in the order of `CoordinatesFormat`: its texts for the user, the areas where it
/// applies (south, north, west, east; an outline takes their place), and the parts of each field with their ranges.
constexpr std::string_view definitionJSON = R"([
    {
        id: "WGS84_DegMinSec",
        name: "Degrees, minutes and seconds",
        abbr: "DD:MM:SS",
        label: "WGS84 DD:MM:SS",
        description: "WGS84 latitude and longitude angles in degrees, minutes and seconds",
        areas: [[-90, 90, -180, 180]],
        fields: [
            {label: "Latitude", abbr: "LAT", info: "kWGS84_DegMinSec_info_lat", components: [
                {type: "character", set: "NS"}, {type: "integer", min: 0, max: 90}, {type: "constant", value: "°"},
                {type: "integer", min: 0, max: 59}, {type: "constant", value: "'"},
                {type: "integer", min: 0, max: 59}, {type: "constant", value: "''"}
            ]},
            {label: "Longitude", abbr: "LON", info: "kWGS84_DegMinSec_info_lon", components: [
                {type: "character", set: "EW"}, {type: "integer", min: 0, max: 180}, {type: "constant", value: "°"},
                {type: "integer", min: 0, max: 59}, {type: "constant", value: "'"},
                {type: "integer", min: 0, max: 59}, {type: "constant", value: "''"}
            ]},
        ],
    },
    {
        id: "WGS84_DegDec",
        name: "Degrees & decimal",
        abbr: "Decimal",
        label: "WGS84 DD.dd",
        description: "WGS84 latitude and longitude angles in decimal degrees",
        areas: [[-90, 90, -180, 180]],
        fields: [
            {label: "Latitude", abbr: "LAT", components: [{type: "real", min: -90, max: 90}]},
            {label: "Longitude", abbr: "LON", components: [{type: "real", min: -180, max: 180}]},
        ],
    },
    {
        id: "WGS84_DegMinDec",
        name: "Degrees, minutes & decimal",
        abbr: "DD:MM.mm",
        label: "WGS84 DD:MM.mm",
        description: "WGS84 latitude and longitude angles in degrees and decimal minutes",
        areas: [[-90, 90, -180, 180]],
        fields: [
            {label: "Latitude", abbr: "LAT", info: "kWGS84_DegMinDec_info_lat", components: [
                {type: "character", set: "NS"}, {type: "integer", min: 0, max: 90}, {type: "constant", value: "°"},
                {type: "real", min: 0, max: 59.99999999}
            ]},
            {label: "Longitude", abbr: "LON", info: "kWGS84_DegMinDec_info_lon", components: [
                {type: "character", set: "EW"}, {type: "integer", min: 0, max: 180}, {type: "constant", value: "°"},
                {type: "real", min: 0, max: 59.99999999}
            ]},
        ],
    },
    {
        id: "UTM_Std",
        name: "Standard UTM",
        abbr: "UTM std",
        label: "Standard UTM",
        description: "Universal Transverse Mercator in meters with hemisphere indication",
        areas: [[-80, 84, -180, 180]],
        fields: [
            {label: "Zone", abbr: "Z", info: "kUTM_Std_info", components: [
                {type: "character", set: "NS"}, {type: "integer", min: 1, max: 60}
            ]},
            {label: "Easting", abbr: "E", components: [{type: "integer", min: 125000, max: 840000}]},
            {label: "Northing", abbr: "N", components: [{type: "integer", min: 0, max: 9999999}]},
        ],
    },
    {
        id: "UTM_LatBands",
        name: "UTM with bands",
        abbr: "UTM band",
        label: "UTM with bands",
        description: "Universal Transverse Mercator in meters with latitude bands",
        areas: [[-80, 84, -180, 180]],
        fields: [
            {label: "Zone", abbr: "Z", info: "kUTM_LatBands_info", components: [
                {type: "integer", min: 1, max: 60}, {type: "character", set: "CDEFGHJKLMNPQRSTUVWX"}
            ]},
            {label: "Easting", abbr: "E", components: [{type: "integer", min: 125000, max: 840000}]},
            {label: "Northing", abbr: "N", components: [{type: "integer", min: 0, max: 9999999}]},
        ],
    },
    {
        id: "UPS",
        name: "UPS",
        abbr: "UPS",
        label: "UPS",
        description: "Universal Polar Stereographic projection in meters",
        areas: [[-90, -79.5, -180, 180], [83.5, 90, -180, 180]],
        fields: [
            {label: "Zone", abbr: "Z", info: "kUPS_info", components: [{type: "character", set: "ABYZ"}]},
            {label: "Easting", abbr: "E", components: [{type: "integer", min: 500000, max: 3500000}]},
            {label: "Northing", abbr: "N", components: [{type: "integer", min: 500000, max: 3500000}]},
        ],
    },
    {
        id: "MGRS_100m",
        name: "MGRS 100 m",
        abbr: "MGRS100",
        label: "MGRS 100 m",
        description: "Military grid reference system with 100 m precision",
        areas: [[-90, 90, -180, 180]],
        fields: [
            {label: "MGRS100", abbr: "", info: "kMGRS_100m_info", components: [
                {type: "integer", min: 1, max: 60}, {type: "character", set: "ABCDEFGHJKLMNPQRSTUVWXYZ"},
                {type: "character", set: "ABCDEFGHJKLMNPQRSTUVWXYZ"},
                {type: "character", set: "ABCDEFGHJKLMNPQRSTUV"}, {type: "integer", min: 0, max: 999999}
            ]},
        ],
    },
    {
        id: "MGRS_10m",
        name: "MGRS 10 m",
        abbr: "MGRS10",
        label: "MGRS 10 m",
        description: "Military grid reference system with 10 m precision",
        areas: [[-90, 90, -180, 180]],
        fields: [
            {label: "MGRS10", abbr: "", info: "kMGRS_10m_info", components: [
                {type: "integer", min: 1, max: 60}, {type: "character", set: "ABCDEFGHJKLMNPQRSTUVWXYZ"},
                {type: "character", set: "ABCDEFGHJKLMNPQRSTUVWXYZ"},
                {type: "character", set: "ABCDEFGHJKLMNPQRSTUV"}, {type: "integer", min: 0, max: 99999999}
            ]},
        ],
    },
    {
        id: "MGRS_1m",
        name: "MGRS 1 m",
        abbr: "MGRS1",
        label: "MGRS 1 m",
        description: "Military grid reference system with 1 m precision",
        areas: [[-90, 90, -180, 180]],
        fields: [
            {label: "MGRS1", abbr: "", info: "kMGRS_1m_info", components: [
                {type: "integer", min: 1, max: 60}, {type: "character", set: "ABCDEFGHJKLMNPQRSTUVWXYZ"},
                {type: "character", set: "ABCDEFGHJKLMNPQRSTUVWXYZ"},
                {type: "character", set: "ABCDEFGHJKLMNPQRSTUV"}, {type: "integer", min: 0, max: 9999999999}
            ]},
        ],
    },
    {
        id: "IrishGrid",
        name: "Irish grid without zone",
        abbr: "Irish",
        label: "Irish grid w/o zone",
        description: "Irish Transverse Mercator grid in metres without zone letter",
        areas: [[51.3, 55.5, -10.7, -5]],
        fields: [
            {label: "Eastings", abbr: "E", components: [{type: "integer", min: 0, max: 499999}]},
            {label: "Northings", abbr: "N", components: [{type: "integer", min: 0, max: 499999}]},
        ],
    },
    {
        id: "IrishGridZone",
        name: "Irish grid with zone",
        abbr: "IR+zone",
        label: "Irish grid w/zone",
        description: "Irish Transverse Mercator grid in metres with a single letter zone",
        areas: [[51.3, 55.5, -10.7, -5]],
        fields: [
            {label: "Zone", abbr: "Z", info: "kIrishGridZone_info", components: [
                {type: "character", set: "ABCDEFGHJKLMNOPQRSTUVWXYZ"}
            ]},
            {label: "Eastings", abbr: "E", components: [{type: "integer", min: 0, max: 99999}]},
            {label: "Northings", abbr: "N", components: [{type: "integer", min: 0, max: 99999}]},
        ],
    },
    {
        id: "NZGD1949",
        name: "NZ Grid 1949",
        abbr: "NZGD1949",
        label: "NZ Grid 1949",
        description: "New Zealand Map grid in metres, older 1949 version using complex numbers",
        areas: [[-47.5, -34, 166, 179]],
        polygon: )" NEW_ZEALAND R"(,
        fields: [
            {label: "Easting", abbr: "E", components: [{type: "integer", min: 1860000, max: 3070000}]},
            {label: "Northing", abbr: "N", components: [{type: "integer", min: 5270000, max: 6810000}]},
        ],
    },
    {
        id: "NZGD2000",
        name: "NZ Grid 2000",
        abbr: "NZGD2000",
        label: "NZ Grid 2000",
        description: "New Zealand Map grid in metres, new 2000 version based on transverse Mercator",
        areas: [[-47.5, -34, 166, 179]],
        polygon: )" NEW_ZEALAND R"(,
        fields: [
            {label: "Easting", abbr: "E", components: [{type: "integer", min: 950000, max: 2160000}]},
            {label: "Northing", abbr: "N", components: [{type: "integer", min: 4710000, max: 6240000}]},
        ],
    },
    {
        id: "CH1903",
        name: "Swiss grid",
        abbr: "Swiss",
        label: "Swiss grid CH1903",
        description: "CH1903 Swiss grid in meters",
        areas: [[45.5, 48, 5.5, 11]],
        fields: [
            {label: "East", abbr: "E", components: [{type: "integer", min: 448000, max: 879000}]},
            {label: "North", abbr: "N", components: [{type: "integer", min: 38000, max: 323000}]},
        ],
    },
    {
        id: "UKGrid",
        name: "UK Grid without zone",
        abbr: "UK",
        label: "UK Grid w/o zone",
        description: "British National Grid in metres without zone letters",
        areas: [[49.95, 54, -7, 2], [54, 61, -8, 2]],
        fields: [
            {label: "Eastings", abbr: "E", components: [{type: "integer", min: 0, max: 699999}]},
            {label: "Northings", abbr: "N", components: [{type: "integer", min: 0, max: 1299999}]},
        ],
    },
    {
        id: "UKGridZone",
        name: "UK Grid with zone",
        abbr: "UK+zone",
        label: "UK Grid with zone",
        description: "British National Grid in metres with a two-letter zone",
        areas: [[49.95, 54, -7, 2], [54, 61, -8, 2]],
        fields: [
            {label: "Zone", abbr: "Z", info: "kUKGridZone_info", components: [
                {type: "character", set: "HJNOST"}, {type: "character", set: "ABCDEFGHJKLMNOPQRSTUVWXYZ"}
            ]},
            {label: "Eastings", abbr: "E", components: [{type: "integer", min: 0, max: 99999}]},
            {label: "Northings", abbr: "N", components: [{type: "integer", min: 0, max: 99999}]},
        ],
    },
    {
        id: "RT90",
        name: "Swedish grid RT90",
        abbr: "RT90",
        label: "Swedish grid RT90",
        description: "Swedish grid (Rikets Triangelnät) in metres",
        areas: [[55, 69.5, 10.5, 24.5]],
        fields: [
            {label: "Northing", abbr: "X", components: [{type: "integer", min: 6090000, max: 7740000}]},
            {label: "Easting", abbr: "Y", components: [{type: "integer", min: 1156000, max: 2060000}]},
        ],
    },
    {
        id: "Sweref99TM",
        name: "Swedish grid SWEREF99TM",
        abbr: "SWEREF99TM",
        label: "Swedish grid SWEREF99TM",
        description: "Newer Swedish grid in metres based on UTM 33N zone parameters",
        areas: [[55, 69.5, 10.5, 24.5]],
        fields: [
            {label: "Northing", abbr: "N", components: [{type: "integer", min: 6090000, max: 7740000}]},
            {label: "Easting", abbr: "E", components: [{type: "integer", min: 210000, max: 1110000}]},
        ],
    },
    {
        id: "WGS84_DegMin",
        name: "Degrees, minutes",
        abbr: "DD:MM",
        label: "WGS84 DD:MM",
        description: "WGS84 latitude and longitude angles in degrees and integer minute",
        areas: [[-90, 90, -180, 180]],
        fields: [
            {label: "Latitude", abbr: "LAT", info: "kWGS84_DegMin_info_lat", components: [
                {type: "character", set: "NS"}, {type: "integer", min: 0, max: 90}, {type: "constant", value: "°"},
                {type: "integer", min: 0, max: 59}
            ]},
            {label: "Longitude", abbr: "LON", info: "kWGS84_DegMin_info_lon", components: [
                {type: "character", set: "EW"}, {type: "integer", min: 0, max: 180}, {type: "constant", value: "°"},
                {type: "integer", min: 0, max: 59}
            ]},
        ],
    },
    {
        id: "OrbelkGrid",
        name: "Orbelk tile grid system",
        abbr: "OrbelkGrid",
        label: "Orbelk  grid",
        description: "For internal debugging, displays the name of tile file name and pixel offset for Orbelk grid system",
        areas: [[-90, 90, -180, 180]],
        fields: [
            {label: "Filename", abbr: "F", info: "a string like `4_34.2500_-10.7500`", components: [
                {type: "integer", min: -3, max: 128}, {type: "constant", value: "_"},
                {type: "real", min: -180, max: 180}, {type: "constant", value: "_"}, {type: "real", min: -90, max: 90}
            ]},
            {label: "X offset", abbr: "X", components: [{type: "integer", min: 0, max: 512}]},
            {label: "Y offset", abbr: "Y", components: [{type: "integer", min: 0, max: 512}]},
        ],
    },
    {
        id: "TarsivexGrid",
        name: "Tarsivex tile grid system",
        abbr: "TarsivexGrid",
        label: "Tarsivex grid",
        description: "For internal debugging, displays the name of tile file name and pixel offset for Tarsivex grid system",
        areas: [[-90, 90, -180, 180]],
        fields: [
            {label: "Filename", abbr: "F", info: "a string like `K_06AC_36E0`", components: [
                {type: "character", set: "ABCDEFGHJKLMNOPQRSTUVWXYZ"}, {type: "constant", value: "_"},
                {type: "hexa", min: 0, max: 65535}, {type: "constant", value: "_"}, {type: "hexa", min: 0, max: 65535}
            ]},
            {label: "X offset", abbr: "X", components: [{type: "integer", min: 0, max: 512}]},
            {label: "Y offset", abbr: "Y", components: [{type: "integer", min: 0, max: 512}]},
        ],
    },
    {
        id: "CubicGrid",
        name: "Cubic tile grid system",
        abbr: "CubicGrid",
        label: "Cubic grid",
        description: "For internal debugging, displays the name of tile file name and pixel offset for Cubic grid system",
        areas: [[-90, 90, -180, 180]],
        fields: [
            {label: "Filename", abbr: "F", info: "a string like `9_4_08A_12B`", components: [
                {type: "integer", min: 0, max: 15}, {type: "constant", value: "_"},
                {type: "integer", min: 0, max: 5}, {type: "constant", value: "_"},
                {type: "hexa", min: 0, max: 65535}, {type: "constant", value: "_"}, {type: "hexa", min: 0, max: 65535}
            ]},
            {label: "X offset", abbr: "X", components: [{type: "integer", min: 0, max: 1024}]},
            {label: "Y offset", abbr: "Y", components: [{type: "integer", min: 0, max: 1024}]},
        ],
    },
])";

#undef NEW_ZEALAND
