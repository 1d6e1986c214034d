--[[ How the map looks.

To try changes, copy this file into the private storage folder and start the host: from then on the map follows every
save. Errors go to the log, with their line.

A section holds the styles of one kind of feature, as a tree. Named keys are settings. Tables without a name are
children, which inherit them; a table under a name, such as `label` or `filtmap`, is merged with the parent's, and
`null` takes a setting back. Each leaf is a style, and a feature is drawn once with EVERY style that takes it.

Which features a style takes
    minlod, maxlod, lod   levels of detail, both ends included. 0 shows the globe, 4 is seen from some 300 km, 7 from
                          some 40 km; each level halves the distance
    filtmap               field = value, {values} or "/regular expression/"; enumerations go by name
    range                 field = {from = 1, to = 30}; `to` itself is outside, and either may be missing
    filtfct               names of the engine's own tests; "!name" asks for the opposite
    filtfields = false    for sections that are chosen by attributes, not by messages

How they are drawn
    order                 from O: the layer, and the place within it
    color, outline        0xRRGGBB, or 0xTTRRGGBB where TT is the transparency: 00 opaque, FF invisible
    width                 of a line or an icon, in logical pixels
    file                  an icon or a line's texture, from I; it is painted in `color` and `outline`
    offset                {right, up} in logical pixels
    oriented              the icon turns with the runway or bearing
    interactive           it can be tapped
    maxlat                nothing is drawn nearer to the poles
    label, label2         {field or text, uformat, font, size, align, offset}; `align` names the corner or side of the
                          text that lies at the point, by the letters T, B, L and R
    right, borders        a band along the inner side of a line, or along both sides
    filling               the inside of an outlined area
    multicolors           a list of colours, taken in turn; `multimode` 1 by line, 2 by segment or triangle
    misc                  parameters that a part of the engine reads
]]

local c = require "CssColors"

local M = {}

------------------------------------------------------------------------------------------------------------------------
-- Layers
------------------------------------------------------------------------------------------------------------------------

-- From the ground up. An entry names its sub-layers, lowest first, and how new tiles replace old ones. A plain name
-- keeps a place for what the host draws itself.
local layers = {
    {{"terrain_shading"}, "kNone"},
    {{"TestLayer", "satellite"}, "kNone"},
    {{"builtup", "OSM_Water", "meridians", "OSM_Highway", "OSM_Railway", "OSM_Boundary"}, "kFadeInThenFadeOut"},
    {{"borders"}, "kCrossFade"},
    {{"small_city", "MORA", "rose", "landmark", "peak", "toponyms"}, "kCrossFade"},
    {{"HPK"}, "kFadeInThenFadeOut"},
    "cachedData",
    {{"terrain_awareness"}, "kNone"},
    "Obstacles", "Approach_chart", "Geo_feature",
    {{"asFIR", "asFIS", "asG", "asTRA", "asNR"}, "kCrossFade"},
    {{"asREC", "asF", "asE", "asD", "asC", "asCTR"}, "kCrossFade"},
    {{"asDGR", "asTSA", "asTMZ", "asM", "asR", "asP", "asB", "asA"}, "kCrossFade"},
    "InstrumentsCompass", "Trail", "Recording_trail", "Notam", "Runway",
    {{"new_notam", "waypoint", "iconed_notam", "AdvisoryActivity", "WeatherStation"}, "kCrossFade"},
    "RoutePreview", "Route",
    {{"tileIDs"}, "kNone"},
    "Traffic",
    {"weather", "kNone", {"3000 km", 0.8, "160km", 0.2}}, -- fades as the camera comes down, and is gone below 160 km
    "AircraftSnap", "AircraftGuides", "Aircraft", "Aim",
}

local orders, userLayers = {}, {}

local function resetOrders()
    orders, userLayers = {}, {}
    for index, layer in ipairs(layers) do
        if type(layer) == "string" then
            userLayers[layer] = index
        elseif type(layer[1]) == "string" then
            orders[layer[1]] = 1000 * index
        else
            for place, name in ipairs(layer[1]) do orders[name] = 1000 * index + 100 * place end
        end
    end
end

-- The next place in a sub-layer, which has 99. What is written later is drawn below what was written earlier.
local function O(layerName)
    if not orders[layerName] then print("Unknown layer order " .. layerName) end
    orders[layerName] = (orders[layerName] or 0) - 1
    return orders[layerName]
end

------------------------------------------------------------------------------------------------------------------------
-- Themes and palette
------------------------------------------------------------------------------------------------------------------------

local function given(value, fallback)
    if value == nil then return fallback end
    return value
end

local themes = {
    light = function(day) return day end,
    dark = function(day, night) return given(night, day) end,
    satellite = function(day, _, photograph) return given(photograph, day) end,
}

-- T(day, night, satellite) is the value for the current theme; the day's stands in for one that is missing.
local T = themes.light

-- The ground is pale and greyish, so that everything with a strong colour matters to the flight.
local function palette()
    return {
        --             day       night     satellite
        water      = T(0x9CBEDE, 0x182E4C),
        river      = T(0x7FA9D2, 0x34506E),
        builtUp    = T(0xD8C690, 0x4E4836),
        road       = T(0xA6978B, 0x5E5852),
        lane       = T(0xB0A79E, 0x504E4B),
        runway     = T(0x868A90, 0x4E545C),
        marking    = T(0xE8E8E4, 0xD0D4D8), -- a textured line has its colour twice, and is darker
        railway    = T(0x44464A, 0x94969A),
        frontier   = T(0x8E7F94, 0x7C7486, 0xE8E0C0),
        province   = T(0x809A90A0, 0x60504F58, 0xB0E8E0C0),
        grid       = T(0xD0405060, 0xE4C0C8D0, 0xD0FFFFFF),

        place      = T(0x3C3F44, 0xB4B6B4, 0xF2F2F2),
        smallPlace = T(0x50545A, 0xA4A7A6, 0xDEDEDE),
        region     = T(0x756A7C, 0xA098AA, 0xE8E0C0),
        summit     = T(0x66523C, 0xB5A48C, 0xF0DEC0),
        halo       = T(0x50F4F4EE, 0x4024272C, 0x50101418), -- behind the names on the ground
        mora       = T(0x4A6C94, 0xC0D6F0, 0xB8D4F4),

        aerodrome  = T(0x14287A, 0x7C98E0),
        airfield   = T(0x7A1F6B, 0xB478AC),
        navaid     = T(0x0B4F8A, 0x68A4CC),
        fix        = T(0x263238, 0x949CA0),
        disused    = T(0x6A6F76),
        rose       = T(0x300B4F8A, 0x409CBCE0, 0x30C8E0FF),

        hazard     = T(0xD01818),
        activity   = T(0xD9620F, 0xB05410),
        sign       = T(0xFFFFFF, 0xBCBCBC), -- around and on the signs of NOTAMs, activities and weather
        route      = T(0xD11BA5),
    }
end

local colour -- the palette of the current theme

------------------------------------------------------------------------------------------------------------------------
-- Shorthands
------------------------------------------------------------------------------------------------------------------------

local bold, italic, semibold = "OpenSans-Bold.ttf", "OpenSans-Italic.ttf", "OpenSans-Semibold.ttf"

-- An icon that takes the style's colours. Each is sharpest at the width that it has here.
local function I(name) return name .. "@D2x.png" end

-- A section that the satellite view does without: the photograph shows it already.
local function chartOnly(section) return T(section, nil, false) end

-- A child for the features of one type, or of a list of types.
local function kind(types, style)
    style.filtmap = style.filtmap or {}
    style.filtmap.type = types
    return style
end

-- Children that give a line its width from each level on: widths{[2] = 1, [5] = 3}.
local function widths(widthFromLevel)
    local children = {}
    for level = 0, 20 do
        if widthFromLevel[level] then
            if #children > 0 then children[#children].maxlod = level - 1 end
            children[#children + 1] = {minlod = level, width = widthFromLevel[level]}
        end
    end
    return children
end

-- A label beside an icon, with that corner towards it.
local function labelAlign(align)
    return {align = align, offset = {align:find "L" and 10 or -14, align:find "B" and 2 or -2}}
end

-- Tabs with a text, or small icons, along the edge of an area.
local function aspc_outline_text(text, color) return {text = text, file = bold, size = 15, color = color} end
local function aspc_outline_icon(name) return {file = I(name), width = 16} end

local styles = {}

------------------------------------------------------------------------------------------------------------------------
-- The ground
------------------------------------------------------------------------------------------------------------------------

local function ground()
    styles.UniverseBackground = {color = T(0x3D7DD3, 0x102030)}
    styles.EarthBackground = {color = T(0xFFFFFF, 0x808080)}

    styles.TerrainShader = {
        order = O"terrain_shading",
        misc = {
            -- Brightness of slopes towards the light, of flat land, and of slopes away from it. Flat land is therefore
            -- a fifth darker than the colours below.
            bmax = 1.15, bmid = 0.8, bmin = 0.2,
            colElevTable = { -- each colour holds from its height on, in metres; at most 12
                T(0xEDFFE6, 0x303836), -999,
                T(0xF7FFE8, 0x333A37), 300,
                T(0xFFFFE8, 0x373C39), 600,
                T(0xFFFBE2, 0x3B3F3B), 900,
                T(0xFFF6DA, 0x40423D), 1200,
                T(0xFFF0D3, 0x464540), 1800,
                T(0xFCE9CF, 0x4C4945), 2400,
                T(0xFFF5E6, 0x53514E), 3000,
                T(0xFFFFF8, 0x5B5B5A), 3600,
                T(0xFCFFFF, 0x636567), 4200,
            },
        },
    }
    styles.TerrainShaderLightVE = {
        order = O"terrain_shading",
        misc = {colElevTable = {colour.water, 0, T(0xE6EAD9, 0x565B5B), 1}},
    }
    styles.TerrainAwareness = {
        order = O"terrain_awareness",
        -- Well below the aircraft, within the tolerance, and at its altitude or above.
        misc = {tolerance = parseUnit "100 m", colors = {0xFF00C000, 0x80FFD000, 0x70E01010}},
    }

    styles.OSM_Water = chartOnly{order = O"OSM_Water", color = colour.water}
    styles.OSM_Ocean = chartOnly{order = O"OSM_Water", color = colour.water}
    styles.OSM_Waterway = chartOnly{
        order = O"OSM_Water", color = colour.river,
        kind("river", {
            {range = {width = {from = 100}}, widths{[1] = 1, [4] = 1.6, [6] = 2.5, [8] = 4}},
            {range = {width = {to = 100}}, widths{[2] = 0.8, [4] = 1.2, [6] = 1.8, [8] = 2.5}},
        }),
        kind("canal", widths{[6] = 1, [8] = 2}),
        kind({"stream", "unknown"}, widths{[8] = 1}),
        kind({"drain", "ditch"}, widths{[10] = 0.8}),
    }

    styles.Geo_BuildupArea = chartOnly{order = O"builtup", color = colour.builtUp, minlod = 3}

    -- Pictures in place of the drawn ground, or over it.
    styles.SatelliteImages = {order = O"satellite"}
    styles.TestLayer = {order = O"TestLayer"}
    styles.HPK = {order = O"HPK", negated = T(nil, true)}
    styles.CurrentWeather = {order = O"weather", alpha = 200}
end

local function lines()
    local function road(types, color, widthFromLevel)
        return kind(types, {order = O"OSM_Highway", color = color, widths(widthFromLevel)})
    end
    styles.OSM_Highway = chartOnly{
        {
            filtmap = {type = "unknown", name = "runway"},
            {order = O"OSM_Highway", color = colour.marking, file = I"dashed_line", minlod = 11, width = 2},
            {
                order = O"OSM_Highway", color = colour.runway,
                widths{[7] = 2, [8] = 3, [9] = 5, [10] = 9, [11] = 16, [12] = 28},
            },
        },
        road("motorway", 0x886E60, {[2] = 1, [3] = 2, [4] = 3, [5] = 4, [7] = 5}),
        road("trunk", 0x886E60, {[4] = 1, [5] = 2, [7] = 3}),
        road({"primary", "motorway_link", "trunk_link"}, colour.road, {[5] = 1, [7] = 2, [9] = 3}),
        road({"secondary", "primary_link"}, colour.road, {[7] = 1, [9] = 2}),
        road({"tertiary", "secondary_link", "tertiary_link"}, colour.lane, {[8] = 1, [10] = 2}),
        road({"unclassified", "residential", "living_street", "road"}, colour.lane, {[10] = 1}),
        road({"service", "track", "pedestrian", "raceway"}, colour.lane, {[11] = 0.8}),
        road({"footway", "cycleway", "bridleway", "path", "steps"}, colour.lane, {[12] = 0.6}),
    }
    styles.OSM_Railway = chartOnly{
        order = O"OSM_Railway", color = colour.railway,
        {filtmap = {usage = "main"}, widths{[5] = 1, [7] = 1.6, [9] = 2.2}},
        {filtmap = {usage = {"branch", "freight", "tourism", "unknown"}}, widths{[7] = 1, [9] = 1.4}},
        {filtmap = {usage = {"industrial", "military"}}, widths{[10] = 1}},
    }

    -- Borders come with the library and from the tile server; both look alike.
    local frontier, province = widths{[0] = 1, [3] = 1.4, [5] = 2}, widths{[3] = 0.8, [5] = 1}
    styles.VMap0_bnd_political_boundary_l = {
        {filtmap = {usage = "International"}, order = O"borders", color = colour.frontier, frontier},
        {filtmap = {usage = "Primary_1stOrder"}, order = O"borders", color = colour.province, province},
    }
    styles.OSM_Boundary = {
        filtmap = {maritime = false},
        {filtmap = {admin_level = 2}, order = O"OSM_Boundary", color = colour.frontier, frontier},
        {filtmap = {admin_level = {3, 4}}, order = O"OSM_Boundary", color = colour.province, province},
        {filtmap = {admin_level = 2, maritime = true}, order = O"OSM_Boundary", color = colour.river, widths{[4] = 1}},
    }

    styles.MeridiansAndParallels = {
        order = O"meridians", color = colour.grid, width = 1, maxlat = 80,
        {maxlod = 1, gridspacing = 10},
        {minlod = 2, maxlod = 3, gridspacing = 5},
        {minlod = 4, gridspacing = 1},
    }
end

local function places()
    -- A hidden place is a name without a dot. It lies on its built-up area, and from afar ends there, unless the data
    -- sets it to one side of a dot: there it stays on the screen, however the map is turned.
    local function beside(side, align, offset)
        return {filtmap = {side = side}, label = {align = align, offset = offset}}
    end
    local name = {
        filtmap = {hidden = true},
        {filtmap = {side = 0}, {maxlod = 6, label = {align = "R"}}, {minlod = 7}},
        beside(1, "R", {-6, 0}), beside(2, "R", {-2, 10}), beside(3, "R", {-2, -9}),
        beside(4, "R", {-12, 0}), beside(5, "R", {-9, 10}), beside(6, "R", {-9, -9}),
        beside(7, "", {0, -11}),
    }
    local function settlement(population, minlod, icon, width, size, color)
        return {
            range = {population = population}, minlod = minlod, color = color, label = {size = size},
            order = O(minlod <= 3 and "toponyms" or "small_city"),
            {
                filtmap = {hidden = false}, file = I(icon), width = width,
                label = {align = "B", offset = {0, width / 2 + 4}}, -- the town's aerodrome has its name below
            },
            name,
        }
    end
    local function area(types, minlod, maxlod, size)
        return kind(types, {
            minlod = minlod, maxlod = maxlod, order = O"toponyms", color = colour.region,
            label = {font = italic, size = size},
        })
    end
    styles.Geo_Locality = {
        outline = colour.halo, label = {field = "name", font = semibold},
        kind({"city", "town", "village", "hamlet", "locality", "isolated_dwellin", "unknown"}, {
            settlement({from = 5000000},               0, "city",       12, 14, colour.place),
            settlement({from = 1000000, to = 5000000}, 1, "city",       12, 13, colour.place),
            settlement({from = 300000,  to = 1000000}, 2, "town",       10, 13, colour.place),
            settlement({from = 100000,  to = 300000},  3, "town",       10, 12, colour.place),
            settlement({from = 20000,   to = 100000},  4, "small_town",  7, 12, colour.smallPlace),
            settlement({from = 2000,    to = 20000},   5, "small_town",  7, 11, colour.smallPlace),
            settlement({to = 2000},                    7, "small_town",  7, 11, colour.smallPlace),
        }),
        area("country", 1, 3, 16),
        area({"state", "region"}, 3, 5, 14),
        area({"island", "county"}, 5, 9, 12),
        area({"suburb", "subdivision", "islet"}, 9, 20, 11),
        area("neighbourhood", 11, 20, 11),
    }

    styles.Geo_Peak = {
        order = O"peak", file = I"peak", width = 12, color = colour.summit, outline = colour.halo,
        label = {field = "name", font = italic, size = 12, align = "BL", offset = {8, 0}},
        label2 = {field = "altitude", uformat = "kAltitude", size = 11, align = "TL", offset = {8, 0}},
        {filtmap = {major = true}, minlod = 5},
        {filtmap = {major = false}, minlod = 8},
    }

    local function landmark(icon, types) return kind(types, {file = I(icon)}) end
    styles.Geo_Landmark = {
        order = O"landmark", minlod = 7, width = 16, color = colour.place, outline = colour.halo,
        label = {field = "name", font = italic, size = 11, align = "T", offset = {0, -9}},
        landmark("landmark", {"Unknown", "toll_booth"}),
        landmark("landmark_bridge", "bridge"),
        landmark("landmark_castle", {"castle", "fort"}),
        landmark("landmark_church", {"church", "cathedral", "monastery"}),
        landmark("landmark_factory", {"factory", "oil_plant", "petroleum_refining"}),
        landmark("landmark_harbour", "sea_port"),
        landmark("landmark_hospital", "hospital"),
        landmark("landmark_lighthouse", "lighthouse"),
        landmark("landmark_mine", "mining"),
        landmark("landmark_nuclear", "nuclear_plant"),
        landmark("landmark_power", "power_station"),
        landmark("landmark_ruins", "ruins"),
        landmark("landmark_stadium", {"stadium", "soccer_field", "track_field"}),
        landmark("landmark_tanks", {"tank_farm", "silo"}),
        landmark("landmark_tower", "tower"),
        kind("mountain_pass", {file = I"landmark_pass", oriented = true, minlod = 6}),
        kind({"seven_wonders", "jungfraujoch", "eiffel_tower", "colisseum", "brandenburg_gate"},
             {file = I"landmark_sight", minlod = 6}),
    }
end

------------------------------------------------------------------------------------------------------------------------
-- The air
------------------------------------------------------------------------------------------------------------------------

local function waypoints(isLightVE)
    local function waypoint(types, icon, color, minlod, align)
        return kind(types, {
            order = O"waypoint", file = I(icon), color = color, minlod = minlod, label = align and labelAlign(align),
        })
    end
    local function open(style)
        style.filtmap.closed_field = false
        return style
    end
    local function closed(style)
        style.filtmap.closed_field = true
        return style
    end
    local codeColor, codeOutline = T(nil, nil, 0xE4ECFF), T(0x60FFFFFF, 0x1C2028, 0x1C2028)
    local runway = {filtfct = "has_orientation", file = I"airport", oriented = true}
    local noRunway = {filtfct = "!has_orientation", file = I"airport_no_rw"}

    styles.Aero_Waypoint = {
        width = 22, outline = c.White, interactive = true,
        label = {
            field = "idtext", align = "TL", size = 14, offset = {10, -2}, color = codeColor, outline = codeOutline,
        },

        open(kind("Airport", {
            order = O"waypoint", color = colour.aerodrome,
            {
                minlod = 4, width = 32,
                {range = {weight = {from = 1}}, runway, noRunway},
                {
                    -- Small fields stand back; a strip of which not even the direction is known gets its name late.
                    range = {weight = {to = 1}}, color = colour.airfield,
                    runway, {maxlod = 5, label = false, noRunway}, {minlod = 6, noRunway},
                },
            },
            {
                file = I"small_town", width = 7,
                {lod = 2, label = false}, -- leaves room for the towns
                {lod = 3, label = {size = 11, offset = {4, -3}}},
            },
        })),

        -- A radio aid often stands on an aerodrome, so their names lie at different corners.
        waypoint("VOR",              "vor",               colour.navaid,    4, "BR"),
        waypoint("VOR_DME",          "vor_dme",           colour.navaid,    4, "BR"),
        waypoint("Vortac",           "vortac",            colour.navaid,    4, "BR"),
        waypoint("Tacan",            "tacan",             colour.navaid,    4, "BR"),
        waypoint("DME",              "dme",               colour.navaid,    4, "TR"),
        waypoint("NDB",              "ndb",               colour.airfield,  4, "TR"),
        waypoint("NDB_DME",          "ndb_dme",           colour.airfield,  4, "TR"),

        waypoint("SeaplaneBase",     "seaplane_base",     colour.aerodrome, 4),
        waypoint("GliderField",      "glider_field",      colour.airfield,  5),
        waypoint("UlmField",         "ulm_field",         colour.airfield,  5),
        waypoint("BalloonField",     "balloon_field",     colour.airfield,  6),
        open(waypoint("Helipad",     "helipad",           colour.aerodrome, 6)),
        waypoint("OilRig",           "oil_rig",           colour.fix,       5),
        closed(waypoint("Airport",   "airport_closed",    colour.disused,   5)),
        closed(waypoint("Helipad",   "helipad_closed",    colour.disused,   7)),

        waypoint("Waypoint",         "waypoint",          colour.fix,       4, "BL"),
        waypoint("SignificantPoint", "significant_point", colour.fix,       5, "BL"),
        waypoint("Fix",              "fix",               colour.fix,       6, "BL"),
        waypoint("Unknown",          "unknown_point",     colour.fix,       4, "BL"),

        kind(isLightVE and {} or {"VOR", "VOR_DME", "Tacan", "Vortac"}, {
            order = O"rose", minlod = 6, file = I"rose_vor", width = 256, oriented = true,
            color = colour.rose, outline = 0xFF000000 | colour.rose, label = false, interactive = false,
        }),
    }

    styles.Aero_Mora = {
        order = O"MORA", minlod = 4, maxlat = 80, color = colour.mora,
        outline = T(0xFF000000, 0x1C2028, colour.halo), label = {field = "label", font = italic, size = 18},
    }
end

local function airspaces()
    -- At night the dark colours would vanish on the ground. A textured line has its colour twice, and is darker.
    local black, green = T(c.Black, 0xB4B8BC), T(c.Green, 0x30A030)
    local blue, pale = T(c.Blue, 0x4C78FF), T(c.Blue, 0x8CB0FF)
    local tabs = {[black] = T(nil, 0x74787C), [pale] = blue} -- darker than their lines, since the texts are white

    -- The bands of airspaces with one mask, 1 to 7, don't paint over each other.
    local function airspaceDef(outlined, type, layer, color, label, mask, texture)
        return {
            filtmap = {type = type}, order = O(layer), color = color, misc = {typemask = mask},
            {
                minlod = 5, width = 3, file = texture, label = label and aspc_outline_text(label, tabs[color]),
                right = outlined and {width = 8, color = color + 0xA0000000, file = null},
            },
            {maxlod = 4, width = 2},
        }
    end
    styles.Aero_Airspace = {
        minlod = 4,
        --          band   type                        layer    colour    label     mask
        airspaceDef(true,  "TSA",                      "asTSA", black,    "TSA",    1),
        airspaceDef(true,  "A",                        "asA",   c.Red,    "A",      2),
        airspaceDef(true,  "B",                        "asB",   c.Red,    "B",      2),
        airspaceDef(true,  "Danger",                   "asDGR", c.Red,    "DGR",    2),
        airspaceDef(true,  "Restricted",               "asR",   c.Red,    "R",      2),
        airspaceDef(true,  "Prohibited",               "asP",   c.Red,    "P",      2),
        airspaceDef(true,  "MATZ",                     "asM",   c.Red,    "MIL",    2),
        airspaceDef(true,  "C",                        "asC",   blue,     "C",      3),
        airspaceDef(true,  "D",                        "asD",   blue,     "D",      3),
        airspaceDef(true,  "Recreational",             "asREC", blue,     "Rec",    3),
        airspaceDef(false, "E",                        "asE",   blue,     "E",      3),
        airspaceDef(false, "F",                        "asF",   blue,     "F",      3),
        airspaceDef(true,  "G",                        "asG",   c.Orange, "G",      4),
        airspaceDef(false, "TMZ",                      "asTMZ", c.Orange, "TMZ",    4),
        airspaceDef(false, "FIR",                      "asFIR", c.Yellow, nil,      5),
        airspaceDef(false, "FlightInformationService", "asFIS", c.Yellow, nil,      5),
        airspaceDef(true,  "TRA",                      "asTRA", c.Violet, "TRA",    6),
        airspaceDef(true,  "Nature_Reserve",           "asNR",  green,    "Nature", 7),
        airspaceDef(true,  "GliderProhibited",         "asTSA", black,    "Cust",   1),
        airspaceDef(true,  "CTR",                      "asCTR", pale,     "CTR",    3, I"dashed_line"),
    }
end

local function notams()
    -- The last two children of a group: in force during the chosen time, or not. Expired ones are not shown.
    local function NotamColors(layer, test)
        return {filtfct = {"active", test}, color = 0x503535, order = O(layer)},
               {filtfct = {"inactive", test}, color = c.Gray, order = O(layer)}
    end
    -- The second and third letter of the NOTAM code tell its subject, the fourth and fifth its condition.
    local function codes(pattern) return "/^(?:" .. pattern .. ")$/" end
    local function allBut(pattern) return "/^(?!" .. pattern .. ")[A-Z]{2}$/" end
    local function activity(pattern, icon)
        return {filtmap = {code23 = codes(pattern)}, file = I(icon), NotamColors "iconed_notam"}
    end
    local function atAerodrome(condition, icon)
        return {
            filtmap = {mode = {"Airport", "Heliport"}, code45 = condition}, file = I(icon),
            {offset = {-14, 14}, NotamColors("new_notam", "ad_displayed")},
            {minlod = 6, NotamColors("new_notam", "!ad_displayed")},
        }
    end
    local function edge(filtmap, icon)
        local active, inactive = NotamColors "new_notam"
        active.right = T(nil, {width = 3, color = 0xB09088, file = null}) -- the line alone is as dark as the ground
        return {filtmap = filtmap, file = null, width = 2, label = aspc_outline_icon(icon), active, inactive}
    end
    local facilities, obstacles, warnings = "[LMFINY].|PI|PD|ST|SP", "OB|OL", "[WR]."

    styles.Aero_Notam = {
        interactive = true, file = I"warning", outline = colour.sign, width = 22, minlod = 4,
        {
            filtfct = {"!expired"}, width = 44, color = c.Red, order = O"iconed_notam",
            {filtmap = {code23 = "OB"}, file = I"obstacle"},
            {filtmap = {code23 = "OL"}, file = I"obstacle_lit"},
            {filtmap = {code23 = allBut(obstacles), mode = "Obstacle"}, file = I"obstacle"},
        },
        atAerodrome("LC", "warning_closed"),
        atAerodrome(allBut "LC", "warning"),
        {
            filtmap = {mode = "Normal"},
            activity("WA|WB|WV", "activity_aerobatics"),
            activity("WC|WL", "activity_balloon"),
            activity("WD|WH|WM|WS", "activity_fire"),
            activity("WG", "activity_glider"),
            activity("WP", "activity_parachute"),
            activity("WU", "activity_drone"),
            activity("WJ|WY", "activity_aerial_work"),
            activity("WZ", "activity_model"),
            activity("WW", "warning_volcano"),
            activity("R.|WE|WF|WR|WT", "warning"),
            {
                -- What concerns a whole region would only mislead as a sign at its centre.
                range = {radius = {to = 30}},
                {filtmap = {code23 = codes(facilities)}, NotamColors "new_notam"},
                {
                    filtmap = {code23 = allBut(facilities .. "|" .. obstacles .. "|" .. warnings)}, minlod = 6,
                    NotamColors "new_notam",
                },
            },
        },
        edge({mode = "Normal", code23 = codes(warnings)}, "warning"),
        edge({mode = "Airspace"}, "warning"),
    }
    styles.Aero_Ashtam = {
        interactive = true, outline = colour.sign, minlod = 2,
        {file = I"warning_volcano", width = 22, NotamColors "iconed_notam"},
        edge(nil, "warning_volcano"),
    }
    styles.Aero_Snowtam = {
        interactive = true, minlod = 4, file = I"warning_snow", width = 22, offset = {-14, -14},
        outline = colour.sign, NotamColors "iconed_notam",
    }
end

local function liveContent()
    -- An activity that stays below the aircraft is not active for it.
    local function advisoryDef(types, icon)
        return kind(types, {
            file = I(icon),
            {filtmap = {active = true}, color = colour.activity, order = O"AdvisoryActivity"},
            {filtmap = {active = false}, color = c.Gray, order = O"AdvisoryActivity"},
        })
    end
    styles.Aero_AdvisoryActivity = {
        interactive = true, outline = colour.sign, width = 22,
        borders = {width = 1.5, file = null}, -- the circle of its radius
        advisoryDef({"kActivityOther", "Unknown"}, "activity_other"),
        advisoryDef("kActivityUAV", "activity_drone"),
        advisoryDef("kActivityAerobatic", "activity_aerobatics"),
        advisoryDef("kActivityAerialWork", "activity_aerial_work"),
        advisoryDef("kActivityGlider", "activity_glider"),
        advisoryDef("kActivityParachuteJumping", "activity_parachute"),
        advisoryDef("kActivityFreeFlight", "activity_free_flight"),
        advisoryDef("kActivityAirBalloon", "activity_balloon"),
        advisoryDef("kActivityRadiosondeBalloon", "activity_radiosonde"),
        advisoryDef("kActivityModelAircraft", "activity_model"),
        advisoryDef("kActivityFireworks", "activity_fireworks"),
        advisoryDef("kActivityFire", "activity_fire"),
        advisoryDef("kActivitySmoke", "activity_smoke"),
    }

    styles.Aero_WeatherStation = {
        order = O"WeatherStation", interactive = true, width = 16, offset = {15, 13}, -- beside its aerodrome
        outline = colour.sign,
        kind("vmc",      {file = I"weather_vmc",      color = 0x1E9640}),
        kind("marginal", {file = I"weather_marginal", color = 0xE89400}),
        kind("imc",      {file = I"weather_imc",      color = colour.hazard}),
        kind("unknown",  {file = I"weather_unknown",  color = c.Gray}),
    }
end

------------------------------------------------------------------------------------------------------------------------
-- The flight: what is drawn into the host's own layers, chosen by its "type"
------------------------------------------------------------------------------------------------------------------------

local function flight()
    local ink, casing = T(0x202428, 0xD0D4D8, 0xFFFFFF), T(0xFFFFFF, 0x202428, 0x202428)

    styles.RouteLeg = {
        filtfields = false, width = 6, borders = {width = 1.5, color = casing},
        kind("active",  {color = colour.route}),
        kind("planned", {color = 0x6A3FB5}),
        kind("flown",   {color = 0x60808080}),
        kind("preview", {color = 0x606A3FB5, width = 4}),
    }
    styles.RoutePoint = {
        filtfields = false, interactive = true, width = 22, color = 0x6A3FB5,
        label = {align = "BL", offset = {10, 2}, size = 15},
        kind("active",  {file = I"route_point_active", color = colour.route}),
        kind("planned", {file = I"route_point"}),
        kind("handle",  {file = I"route_handle", label = false}),
    }
    styles.Trail = {
        filtfields = false, misc = {line_width = 0.75, outline_width = 0.33}, outline = casing,
        kind("live",     {color = 0x00A0C8}),
        kind("recorded", {color = 0x607080}),
    }
    styles.AircraftGuides = {
        filtfields = false, color = ink, borders = {width = 1, color = casing},
        kind("track",   {width = 2.5}),
        kind("heading", {width = 1.5, file = I"dashed_line02"}),
        kind("range",   {width = 1}),
    }
    styles.ExtendedTrackSymbol = {
        filtfields = false, color = ink, outline = casing,
        kind("minute", {file = I"town", width = 10, label = {align = "L", offset = {8, 0}, size = 12}}),
    }
    styles.Widgets = {
        filtfields = false, color = ink, outline = casing,
        kind("Aircraft", {file = I"aircraft", width = 40, oriented = true}),
        kind("Aim",      {file = I"aim", width = 32}),
    }
    styles.Obstacles = {
        filtfields = false, width = 44, color = colour.hazard, label = {align = "BL", offset = {8, 2}, size = 11},
        kind("single",       {file = I"obstacle"}),
        kind("lit",          {file = I"obstacle_lit"}),
        kind("group",        {file = I"obstacle_group"}),
        kind("wind_turbine", {file = I"wind_turbine"}),
        kind("cable",        {width = 2}),
    }

    -- The number tells how much of a threat the other aircraft is; 4 and 5 are on the ground or no longer heard.
    local near, caution, warning = 0x0090B8, 0xF0A000, colour.hazard
    local function traffic(type, icon, color) return kind(type, {file = I(icon), color = color}) end
    styles.Traffic = {
        filtfields = false, interactive = true, width = 22,
        {
            oriented = true,
            traffic("voskel_0", "traffic_distant", near),
            traffic("voskel_1", "traffic", near),
            traffic("voskel_2", "traffic", caution),
            traffic("voskel_3", "traffic", warning),
            traffic("voskel_4", "traffic", c.Tan),
            traffic("voskel_5", "traffic_distant", c.Gray),
        },
        traffic("TCAS_0", "tcas_other", near),
        traffic("TCAS_1", "tcas_proximate", near),
        traffic("TCAS_2", "tcas_advisory", caution),
        traffic("TCAS_3", "tcas_resolution", warning),
        traffic("TCAS_4", "tcas_proximate", c.Tan),
        traffic("TCAS_5", "tcas_other", c.Gray),
        {
            offset = {16, 0},
            traffic("voskel_arrow_up", "traffic_climbing", near),
            traffic("voskel_arrow_down", "traffic_descending", near),
            traffic("TCAS_arrow_up_0", "traffic_climbing", near),
            traffic("TCAS_arrow_down_0", "traffic_descending", near),
            traffic("TCAS_arrow_up_1", "traffic_climbing", caution),
            traffic("TCAS_arrow_down_1", "traffic_descending", caution),
            traffic("TCAS_arrow_up_2", "traffic_climbing", warning),
            traffic("TCAS_arrow_down_2", "traffic_descending", warning),
        },
        kind("Traffic_alarm", {file = I"traffic_alarm", color = warning, width = 48}),
    }

    styles.ElevationChart = {
        filtfields = false,
        kind("Sky",     {color = T(0x5B9BDD, 0x101C30), color2 = T(0xDCECF8, 0x2A3A4F)}),
        kind("Terrain", {color = T(0xB59A6A, 0x5A5244), color2 = T(0x6E8F52, 0x38443A)}),
    }
end

------------------------------------------------------------------------------------------------------------------------
-- Handling, and a look into the tile cache
------------------------------------------------------------------------------------------------------------------------

local function machinery()
    styles.Camera = {
        filtfields = false,
        misc = {
            inertia = {
                animTime = 0.5, animExp = 1.6,
                -- How fast the camera coasts on, and how soon it comes to rest: moving, turning, zooming.
                locSpdMul = 0.8, locDmpExp = 1.6,
                rotSpdMul = 0.7, rotDmpExp = 1.6,
                dstSpdMul = 0.7, dstDmpExp = 1.6,
            },
        },
    }
    styles.Raycaster = {misc = {pointsTolerance = 48.0}} -- how far a tap may miss, in logical pixels
    styles.StyledLinesAnim = {misc = {freq = 0.1}}

    styles.TileCacheInfoLoader = {
        order = O"tileIDs", color = c.Crimson, width = 1.5,
        label = {font = semibold, size = 12, width = 3, color = c.Black, outline = c.White},
    }
    styles.CachedTilesZoneLoader = {order = O"tileIDs", color = c.SeaGreen, width = 2, filling = {color = 0xD02E8B57}}
    styles.cachedData = {
        filtfields = false, width = 2,
        kind("complete", {color = c.SeaGreen, filling = {color = 0xD02E8B57}}),
        kind("loading",  {color = c.DarkOrange, filling = {color = 0xD0FF8C00}}),
    }
end

------------------------------------------------------------------------------------------------------------------------
-- What the engine calls
------------------------------------------------------------------------------------------------------------------------

function M.getThemes() return {"regular", "night"} end

-- The engine asks for "light", "dark" or "satellite".
function M.setTheme(theme, isLightVE)
    resetOrders()
    T = themes[theme] or T
    colour = palette()
    styles = {}

    ground()
    lines()
    places()
    waypoints(isLightVE)
    airspaces()
    notams()
    liveContent()
    flight()
    machinery()
end

function M.getSectionStyle(name) return styles[name:gsub("[#.]", "_")] or nil end

function M.getCacheSize() return {sections = 40, styles = 2} end

-- Whether the areas of a database are painted into textures, and on what colour.
function M.getTextureStyle(filename)
    return {enable = filename:find("borders", 1, true) ~= nil, color = T(0xb6d0d0, 0x0303AA)}
end

function M.getLayers()
    local entries = {}
    for index, layer in ipairs(layers) do
        if type(layer) == "table" and #layer > 1 then
            entries[#entries + 1] = {index, 1000 * index, table.unpack(layer, 2)}
        end
    end
    return entries
end

function M.getUserLayerPriority(layerName) return userLayers[layerName] or 0 end

return M
