// Makes resources/data/lakes.tsv. No build runs it: it is needed when newer shorelines are taken. With Debian's
// gmt-gshhg-high and netcdf-bin, run
//     ncdump /usr/share/gmt-gshhg/binned_GSHHS_h.nc | node convertLakes.js > lakes.tsv

const dump = require("fs").readFileSync(0, "latin1").split("\ndata:")[1];
const list = (name) => dump.split(` ${name} =`)[1].split(";")[0].split(",").map((n) => (n.trim() === "_" ? -32767 : +n));

const firstPieces = list("Id_of_first_segment_in_a_bin"), pieceCounts = list("N_segments_in_a_bin");
const descriptions = list("Embedded_npts_levels_exit_entry_for_a_segment");
const firstPoints = list("Id_of_first_point_in_a_segment"), owners = list("Id_of_GSHHS_ID");
const parents = list("Id_of_parent_polygons"), areas = list("The_km_squared_area_of_polygons");
const eastward = list("Relative_longitude_from_SW_corner_of_bin");
const northward = list("Relative_latitude_from_SW_corner_of_bin");

const smallestLake = 3, largestLake = 2000; // square kilometres; the area of a river is negative
const cellSize = 2, columns = 360 / cellSize, lakeLevel = 2, islandLevel = 3;
const thousandths = (corner, offset) => Math.round(1000 * (corner + ((offset & 0xffff) * cellSize) / 0xffff));

// For each lake its own shore and those of its islands, in the pieces that the file's grid has cut them into.
const lakes = {};
firstPieces.forEach((first, cell) => {
    const west = (((cell % columns) * cellSize + 180) % 360) - 180, south = 90 - (Math.floor(cell / columns) + 1) * cellSize;
    for (let piece = first; piece < first + pieceCounts[cell]; ++piece) {
        const level = (descriptions[piece] >> 6) & 7, length = descriptions[piece] >> 9;
        if ((level !== lakeLevel && level !== islandLevel) || length === 0) continue;
        const owner = owners[piece], lake = level === lakeLevel ? owner : parents[owner];
        if (areas[lake] < smallestLake || areas[lake] > largestLake) continue;
        const pointAt = (i) => ({x: thousandths(west, eastward[i]), y: thousandths(south, northward[i])});
        ((lakes[lake] ??= {})[owner] ??= []).push(Array.from({length}, (_, i) => pointAt(firstPoints[piece] + i)));
    }
});

// Closed; clockwise around a lake, and the other way round an island.
function ringOf(pieces, isIsland) {
    const ring = pieces.pop();
    const gapTo = ([start]) => Math.hypot(start.x - ring.at(-1).x, start.y - ring.at(-1).y);
    while (pieces.length) ring.push(...pieces.sort((a, b) => gapTo(b) - gapTo(a)).pop().slice(1));
    ring[ring.length - 1] = ring[0];
    const clockwise = ring.slice(1).reduce((sum, to, i) => sum + (to.x - ring[i].x) * (to.y + ring[i].y), 0);
    return clockwise > 0 === isIsland ? ring.reverse() : ring;
}

function print(kind, ring) {
    const steps = ring.slice(1, -1).map((to, i) => [to.y - ring[i].y, to.x - ring[i].x]).filter(([y, x]) => y || x);
    if (steps.length >= 2) console.log([kind, ring[0].y / 1000, ring[0].x / 1000, ...steps.flat()].join("\t"));
    return steps.length >= 2;
}

console.log("# Shores of lakes from GSHHG, each followed by those of its islands. Kind, latitude and longitude of a first");
console.log("# point, then the steps to the further ones: north and east, in thousandths of a degree.");
for (const [number, {[number]: pieces, ...islands}] of Object.entries(lakes)) {
    const shore = ringOf(pieces, false);
    const crossesAntimeridian = shore.some(({x}) => Math.abs(x - shore[0].x) > 180000);
    if (!crossesAntimeridian && print("lake", shore))
        for (const island of Object.values(islands)) print("island", ringOf(island, true));
}
