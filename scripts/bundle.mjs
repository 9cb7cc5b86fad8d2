/**
 * Lays out `bundles/<key>/` as an installed build has it, with links to what npm installed: the agent engine, and
 * the runtime whose Node.js and libraries the agent's own scripts use.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";

const isWindows = process.platform === "win32";
const BUNDLE_KEY = isWindows
  ? "win32-x64"
  : process.platform === "darwin"
    ? `darwin-${process.arch}`
    : "linux-x64";

/** Processors without AVX2 need the engine's baseline build. */
function enginePackage(root) {
  const platform = isWindows ? "windows" : process.platform;
  const names = [`opencode-${platform}-${process.arch}`];
  if (platform === "linux" && process.arch === "x64") {
    const flags = existsSync("/proc/cpuinfo") ? readFileSync("/proc/cpuinfo", "utf8") : "";
    if (!/\bavx2\b/.test(flags)) names.unshift(`${names[0]}-baseline`);
  }
  return names.map((name) => path.join(root, "node_modules", name)).find((folder) => existsSync(folder));
}

function link(target, place, type) {
  mkdirSync(path.dirname(place), { recursive: true });
  rmSync(place, { force: true });
  symlinkSync(target, place, type);
}

function linkEngine(root, bundle) {
  const name = isWindows ? "opencode.exe" : "opencode";
  const place = path.join(bundle, "opencode", "bin", name);
  if (existsSync(place)) return;
  const engine = enginePackage(root);
  if (!engine)
    return console.error(`No agent engine is published for ${process.platform} on ${process.arch}.`);
  link(path.relative(path.dirname(place), path.join(engine, "bin", name)), place);
}

function placeNode(place) {
  if (!isWindows) return link(process.execPath, place);
  // A link to a file needs administrator rights there.
  mkdirSync(path.dirname(place), { recursive: true });
  copyFileSync(process.execPath, place);
}

function linkRuntime(root, bundle) {
  const runtime = path.join(bundle, "runtime");
  const libraries = JSON.parse(
    readFileSync(path.join(root, "src", "main", "runtime-packs", "base-libraries.json"), "utf8"),
  ).map(({ module }) => module);
  const manifestPath = path.join(runtime, "runtime-manifest.json");
  const facts = { platform: BUNDLE_KEY, node: process.version, nodeFrom: process.execPath, libraries };
  const manifest = `${JSON.stringify(facts, null, 2)}\n`;
  if (existsSync(manifestPath) && readFileSync(manifestPath, "utf8") === manifest) return;
  placeNode(path.join(runtime, "node", "bin", isWindows ? "node.exe" : "node"));
  for (const name of libraries) {
    const place = path.join(runtime, "web", "node_modules", name);
    link(path.relative(path.dirname(place), path.join(root, "node_modules", name)), place, "junction");
  }
  // Last, since it says that the folder is complete.
  writeFileSync(manifestPath, manifest);
}

export function layOutBundle(root) {
  const bundle = path.join(root, "bundles", BUNDLE_KEY);
  linkEngine(root, bundle);
  linkRuntime(root, bundle);
}
