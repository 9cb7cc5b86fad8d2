/*
 * Checks the relative imports under src/ against the rooms and floors named in layers.mjs.
 * `readImports` turns the sources into a graph, `refuseImport` judges each import by direction and
 * then by entrance, and `findCircles` walks the same graph for loops. `checkLayers` gathers the
 * faults as sentences; started directly, the script prints them and ends with code 1 if there are
 * any.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import {
  GROUND_ORDER,
  MAIN_FLOORS,
  PAGE_FLOORS,
  ROOMS,
  SIDE_ENTRANCES,
  TOOL_SERVER_FLOORS,
} from "./layers.mjs";

/**
 * Groups 1 to 3 belong to static imports and exports, 4 and 5 to `import("…")`. Group 2 is set
 * only when `type` follows the keyword, so `import { type A } from "./a.ts"` counts as an import
 * of values.
 */
const IMPORT =
  /(?:^|[;\n}])\s*(import|export)\s+(type\s)?(?:[^;"'`]*?\sfrom\s*)?["']([^"']+)["']|(\bimport)\s*\(\s*["']([^"']+)["']\s*\)/g;

/** Reads the relative imports of every source file: file → [{ to, typeOnly }]. */
export function readImports(root) {
  const graph = new Map();
  for (const entry of readdirSync(path.join(root, "src"), { recursive: true, withFileTypes: true })) {
    if (!entry.isFile() || !/\.(ts|mts)$/.test(entry.name)) continue;
    const file = path.join(entry.parentPath ?? entry.path, entry.name);
    const found = [];
    for (const match of readFileSync(file, "utf8").matchAll(IMPORT)) {
      const specifier = match[3] ?? match[5];
      if (!specifier?.startsWith(".")) continue;
      // A query is cut off first, so `./worker.ts?worker` leads to worker.ts. Targets and keys are
      // both written from the root with forward slashes; otherwise lookups in the graph would fail
      // on Windows.
      const to = path.relative(root, path.resolve(path.dirname(file), specifier.replace(/\?.*$/, "")));
      found.push({ to: to.split(path.sep).join("/"), typeOnly: Boolean(match[2]) });
    }
    graph.set(path.relative(root, file).split(path.sep).join("/"), found);
  }
  return graph;
}

/**
 * Answers -1 for an area that stands on no floor, which callers must check before they compare.
 */
const floorOf = (floors, area) => floors.findIndex((floor) => floor.includes(area));

const isTestCode = (file) => /\.test\.ts$|\/testing\/|fixture[^/]*$|^src\/shell\/bench\//.test(file);

/** The folder whose `index.ts` shows the file to others: an area in rooms that have areas, else the room. */
function areaOf(file) {
  // src/main/workspace/store.ts gives src/main/workspace, while src/shell/window.ts gives
  // src/shell.
  const [, room] = file.split("/");
  return file.split("/", ["main", "renderer", "shared"].includes(room) ? 3 : 2).join("/");
}

/** The sentence that refuses an import, or null. */
export function refuseImport(from, to, typeOnly) {
  if (!to.startsWith("src/")) return to === "package.json" ? null : "reaches outside src/";
  // Test code may import anything within src/, but the check above holds for it too.
  if (isTestCode(from)) return null;
  if (isTestCode(to)) return "only tests import test code";
  // The entrance is looked at only when the direction is allowed, so an import gets one reason at
  // most.
  return refuseDirection(from, to, typeOnly) ?? refuseEntrance(from, to);
}

function refuseDirection(from, to, typeOnly) {
  const [, fromRoom, fromArea] = from.split("/");
  const [, toRoom, toArea] = to.split("/");
  // `hasOwn` keeps a folder with an inherited name, such as `constructor`, from passing as a room.
  if (!Object.hasOwn(ROOMS, fromRoom)) return `no rule is named for ${fromRoom}/`;
  if (fromRoom === toRoom) {
    if (fromRoom === "main") return refuseMainImport(from, to, fromArea, toArea);
    if (fromRoom === "renderer") return refusePageImport(fromArea, toArea);
    return null;
  }
  // Each room's entry is a function that decides on the target, and may allow an import of types
  // where it refuses one of values.
  return toRoom === "shared" || ROOMS[fromRoom](to, typeOnly, from)
    ? null
    : `${fromRoom}/ may not import that`;
}

function refuseEntrance(from, to) {
  const area = areaOf(to);
  if (area === areaOf(from) || to === `${area}/index.ts` || SIDE_ENTRANCES.includes(to)) return null;
  // It has no index, since nothing stands above it.
  if (area === "src/main/app") return null;
  return `reaches past ${area}/index.ts`;
}

function refuseMainImport(from, to, fromArea, toArea) {
  if (fromArea === toArea) return null;
  // Tool servers are judged by this rule alone and never reach the comparison of floors below.
  if (fromArea === "mcp")
    return MAIN_FLOORS.slice(0, TOOL_SERVER_FLOORS).flat().includes(toArea)
      ? null
      : `tool servers use floors 1 to ${TOOL_SERVER_FLOORS} only`;
  const fromFloor = floorOf(MAIN_FLOORS, fromArea);
  const toFloor = floorOf(MAIN_FLOORS, toArea);
  if (fromFloor < 0 || toFloor < 0) return `no floor is named for ${fromFloor < 0 ? from : to}`;
  if (toFloor < fromFloor) return null;
  if (fromFloor === 0 && floorOf(GROUND_ORDER, toArea) < floorOf(GROUND_ORDER, fromArea)) return null;
  // Areas in the first row of the ground order may import each other both ways; circles between
  // their files are still found by `findCircles`.
  if (fromFloor === 0 && floorOf(GROUND_ORDER, toArea) === 0 && floorOf(GROUND_ORDER, fromArea) === 0)
    return null;
  if (fromArea === "app" && toArea === "migration") return null;
  return toFloor === fromFloor
    ? "neighbours on one floor do not import each other"
    : "imports an upper floor";
}

function refusePageImport(fromArea, toArea) {
  if (fromArea === toArea) return null;
  const fromFloor = floorOf(PAGE_FLOORS, fromArea);
  const toFloor = floorOf(PAGE_FLOORS, toArea);
  if (fromFloor < 0 || toFloor < 0) return "no floor is named for one of them";
  // Unlike the main process, the page has no exceptions: another area must be on a strictly lower
  // floor.
  return toFloor < fromFloor ? null : "imports an upper floor or a neighbour";
}

/** Files that import each other in a circle, one path for each circle found. */
export function findCircles(graph) {
  // No entry means not visited, "open" means on the current trail, "done" means finished with all
  // its imports. Only meeting an open file closes a circle.
  const state = new Map();
  const circles = [];
  const visit = (file, trail) => {
    state.set(file, "open");
    for (const { to, typeOnly } of graph.get(file) ?? []) {
      // Type imports vanish at run time and cannot make a circle there; targets outside the graph
      // have no imports to follow.
      if (typeOnly || !graph.has(to)) continue;
      // With the trail a, b, c and an import of b in c, the part from b on is kept and closed: b,
      // c, b.
      if (state.get(to) === "open") circles.push([...trail.slice(trail.indexOf(to)), to]);
      else if (!state.has(to)) visit(to, [...trail, to]);
    }
    state.set(file, "done");
  };
  for (const file of graph.keys()) if (!state.has(file)) visit(file, [file]);
  return circles;
}

export function checkLayers(root) {
  const graph = readImports(root);
  const faults = [];
  for (const [from, imports] of graph) {
    for (const { to, typeOnly } of imports) {
      const reason = refuseImport(from, to, typeOnly);
      if (reason) faults.push(`${from} imports ${to}: ${reason}`);
    }
  }
  for (const circle of findCircles(graph)) faults.push(`circle: ${circle.join(" → ")}`);
  return faults;
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  const faults = checkLayers(path.dirname(path.dirname(fileURLToPath(import.meta.url))));
  for (const fault of faults) console.error(fault);
  if (faults.length) process.exit(1);
}
