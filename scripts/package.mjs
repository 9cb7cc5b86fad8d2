/**
 * Makes the self-contained Linux package in `release/`:
 *
 *     tovix-workbench/tovix-workbench      the launcher, which follows the link `current`
 *     tovix-workbench/versions/<version>/  the build, its packages, the engine and Node.js
 *
 * The same archive is what an installed copy downloads as its update. With TOVIX_PUBLISHER_PRIVATE_KEY_PATH the feed's
 * signed `latest.json` is written beside it, and `release/` can be served as the feed.
 */
import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import {
  copyFileSync,
  createReadStream,
  createWriteStream,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { pipeline } from "node:stream/promises";
import { pathToFileURL } from "node:url";
import { createGzip } from "node:zlib";
import { buildIfStale } from "./build.mjs";
import { isUnread, neededPackageFolders, readJson } from "./package-contents.mjs";
import { ROOT, setUp } from "./setup.mjs";

const NAME = "tovix-workbench";
const PLATFORM_KEY = `${process.platform}-${process.arch}`;
const BUNDLE = "bundles/linux-x64";

/**
 * It resolves the link once, so that a running version keeps its own files when an update moves the link. With a quarter
 * of the usual space for young objects, as in `npm start`, the collector holds up the page for a quarter of the time.
 */
const LAUNCHER = `#!/bin/sh
version=$(readlink -f "$(dirname "$(readlink -f "$0")")/current")
exec "$version/${BUNDLE}/runtime/node/bin/node" --max-semi-space-size=4 "$version/dist/main/main.js" "$@"
`;

/** A hard link where the disk allows one, so nothing may write into what is laid out. */
function placeFile(source, place) {
  try {
    linkSync(source, place);
  } catch {
    copyFileSync(source, place);
  }
}

/** A link to a file becomes the file. Links to folders are the runtime's libraries, and lead into `node_modules`. */
function placeFolder(source, place) {
  mkdirSync(place, { recursive: true });
  for (const entry of readdirSync(source, { withFileTypes: true })) {
    const [from, to] = [source, place].map((folder) => path.join(folder, entry.name));
    if (isUnread(from) || existsSync(to)) continue;
    if (entry.isDirectory()) placeFolder(from, to);
    else if (entry.isFile()) placeFile(from, to);
    else if (statSync(from).isFile()) placeFile(realpathSync(from), to);
    else symlinkSync(readlinkSync(from), to);
  }
}

/** The machine that runs the package may lack AVX2, whatever this one has. */
function placeBaselineEngine(versionDir) {
  const engine = path.join(ROOT, "node_modules", `opencode-${PLATFORM_KEY}-baseline`, "bin");
  if (existsSync(engine)) placeFolder(engine, path.join(versionDir, BUNDLE, "opencode", "bin"));
}

/** Lays the built application out below `parent` as it is installed, and answers its launcher. */
export function layOutPackage(parent, version) {
  const top = path.join(parent, NAME);
  const versionDir = path.join(top, "versions", version);
  placeBaselineEngine(versionDir);
  for (const folder of ["dist", "resources", BUNDLE, ...neededPackageFolders(ROOT)])
    placeFolder(path.join(ROOT, folder), path.join(versionDir, folder));
  const { name, productName, type, dependencies } = readJson(ROOT, "package.json");
  const manifest = { name, productName, version, type, packaged: true, dependencies };
  writeFileSync(path.join(versionDir, "package.json"), JSON.stringify(manifest, null, 2));
  symlinkSync(path.join("versions", version), path.join(top, "current"));
  writeFileSync(path.join(top, NAME), LAUNCHER, { mode: 0o755 });
  return path.join(top, NAME);
}

/** Packs what was laid out below `parent` into an archive there, and answers what a feed says of it. */
export async function packPackage(parent, version, compressionLevel) {
  const file = `${NAME}-${version}-${PLATFORM_KEY}.tar.gz`;
  const archive = path.join(parent, file);
  const tar = spawn("tar", ["-c", "--owner=0", "--group=0", "-C", parent, NAME], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  const gzip = createGzip({ level: compressionLevel, chunkSize: 1024 * 1024 });
  const [[status]] = await Promise.all([
    once(tar, "close"),
    pipeline(tar.stdout, gzip, createWriteStream(archive)),
  ]);
  if (status !== 0) throw new Error("The package could not be packed; tar says why above.");
  const hash = createHash("sha256");
  for await (const piece of createReadStream(archive)) hash.update(piece);
  return {
    version,
    platformKey: PLATFORM_KEY,
    file,
    size: statSync(archive).size,
    sha256: hash.digest("hex"),
  };
}

async function writeFeed(folder, release, keyFile) {
  const { runnerImport } = await import("vite");
  const { module } = await runnerImport(path.join(ROOT, "src/main/updates/signed-document.ts"));
  const signed = module.createUpdateManifest(release, readFileSync(keyFile, "utf8"));
  writeFileSync(path.join(folder, "latest.json"), JSON.stringify(signed, null, 2));
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  if (process.platform !== "linux") throw new Error("The package is made on Linux, and for Linux.");
  await setUp();
  await buildIfStale();
  const folder = path.join(ROOT, "release");
  const { version } = readJson(ROOT, "package.json");
  rmSync(folder, { recursive: true, force: true });
  layOutPackage(folder, version);
  const release = await packPackage(folder, version, 6);
  rmSync(path.join(folder, NAME), { recursive: true });
  const keyFile = process.env.TOVIX_PUBLISHER_PRIVATE_KEY_PATH;
  if (keyFile) await writeFeed(folder, release, keyFile);
  console.log(path.join(folder, release.file));
}
