import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { GROUND_ORDER, MAIN_FLOORS, PAGE_FLOORS } from "./layers.mjs";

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
      const to = path.relative(root, path.resolve(path.dirname(file), specifier.replace(/\?.*$/, "")));
      found.push({ to: to.split(path.sep).join("/"), typeOnly: Boolean(match[2]) });
    }
    graph.set(path.relative(root, file).split(path.sep).join("/"), found);
  }
  return graph;
}

const floorOf = (floors, area) => floors.findIndex((floor) => floor.includes(area));

/** The sentence that refuses an import, or null. */
export function refuseImport(from, to, typeOnly) {
  const [, fromRoom, fromArea] = from.split("/");
  const [, toRoom, toArea] = to.split("/");
  if (!to.startsWith("src/")) return to === "package.json" ? null : "reaches outside src/";
  if (from.endsWith(".test.ts")) return null;
  if (fromRoom === toRoom) {
    if (fromRoom === "main") return refuseMainImport(from, to, fromArea, toArea, typeOnly);
    if (fromRoom === "renderer") return refusePageImport(fromArea, toArea, typeOnly);
    return null;
  }
  if (toRoom === "shared") return null;
  if (toRoom === "shell") {
    if (fromRoom === "main")
      return to.startsWith("src/shell/page/") ? "the page half of the shell is for the page" : null;
    if (fromRoom === "bridge")
      return to.startsWith("src/shell/page/") ? null : "only the page half of the shell runs in the page";
  }
  if (fromRoom === "renderer" && toRoom === "bridge" && typeOnly) return null;
  return `${fromRoom}/ may not import ${toRoom}/`;
}

function refuseMainImport(from, to, fromArea, toArea, typeOnly) {
  if (fromArea === toArea) return null;
  if (fromArea === "mcp")
    return floorOf(MAIN_FLOORS, toArea) <= 3 && toArea !== "pending"
      ? null
      : "tool servers use floors 1 to 4 only";
  if (fromArea === "pending") return typeOnly ? null : "a pending neighbour imports types only";
  if (toArea === "pending") return fromArea === "app" ? null : "only app/ fills in pending neighbours";
  const fromFloor = floorOf(MAIN_FLOORS, fromArea);
  const toFloor = floorOf(MAIN_FLOORS, toArea);
  if (fromFloor < 0 || toFloor < 0) return `no floor is named for ${fromFloor < 0 ? from : to}`;
  if (toFloor < fromFloor) return null;
  if (fromFloor === 0 && floorOf(GROUND_ORDER, toArea) < floorOf(GROUND_ORDER, fromArea)) return null;
  if (fromFloor === 0 && floorOf(GROUND_ORDER, toArea) === 0 && floorOf(GROUND_ORDER, fromArea) === 0)
    return null;
  if (fromArea === "app" && toArea === "migration") return null;
  return toFloor === fromFloor
    ? "neighbours on one floor do not import each other"
    : "imports an upper floor";
}

function refusePageImport(fromArea, toArea, typeOnly) {
  if (fromArea === toArea) return null;
  if (fromArea === "pending") return typeOnly ? null : "a pending neighbour imports types only";
  if (toArea === "pending") return fromArea === "start" ? null : "only start/ fills in pending neighbours";
  const fromFloor = floorOf(PAGE_FLOORS, fromArea);
  const toFloor = floorOf(PAGE_FLOORS, toArea);
  if (fromFloor < 0 || toFloor < 0) return "no floor is named for one of them";
  return toFloor < fromFloor ? null : "imports an upper floor or a neighbour";
}

/** Files that import each other in a circle, one path for each circle found. */
export function findCircles(graph) {
  const state = new Map();
  const circles = [];
  const visit = (file, trail) => {
    state.set(file, "open");
    for (const { to, typeOnly } of graph.get(file) ?? []) {
      if (typeOnly || !graph.has(to)) continue;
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
