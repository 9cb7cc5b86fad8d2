/* Whether a pack works, not merely whether its folder is there: its real programs are started, one at a time. */

import { existsSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import type { DependencyHealth, HealthCheck, PackHealth } from "../../../shared/channels/index.ts";
import { bundleRuntimeDir, userDataPath } from "../../config/index.ts";
import { resolveVenvPython } from "../base-runtime.ts";
import {
  getRuntimePythonPaths,
  headlessOfficeEnv,
  libreOfficeDirsOfPack,
  pythonLibraryFolders,
} from "../child-env.ts";
import { distinctFolders, existingIn, findProgram, isWindows, joinSearchPath } from "../folders.ts";
import { baseProvidedPackDir } from "../host-programs.ts";
import { effectivePackEntry } from "../installed-packs.ts";
import { PACK_SPECS, type PackSpec, packSpec } from "../specs.ts";
import { checkBaseRuntimeHealth, checkLibrary } from "./base-health.ts";
import { missing, runExecutable } from "./run-executable.ts";

/** A first start with a fresh profile is slow, and so is the first import of a large Python library. */
const LIBREOFFICE_CHECK_TIMEOUT_MS = isWindows ? 120_000 : 90_000;
const PYTHON_PROBE_TIMEOUT_MS = isWindows ? 180_000 : 120_000;

/**
 * `--terminate_after_init` makes LibreOffice quit once it has started, so the check ends by itself
 * and need not wait for the timeout.
 */
const HEADLESS_START = [
  ...["--headless", "--invisible", "--nologo", "--nodefault", "--nofirststartwizard"],
  ...["--nolockcheck", "--norestore", "--terminate_after_init"],
];

/** Of the base runtime and one pack, or all packs. One that is not installed is no fault. */
export async function checkDependencyHealth(packId = ""): Promise<DependencyHealth> {
  const base = await checkBaseRuntimeHealth();
  const packs: PackHealth[] = [];
  // An id that has no specification still gets a result, with the status `unknown`, and that makes
  // the whole verdict false.
  for (const id of packId ? [packId] : Object.keys(PACK_SPECS)) packs.push(await checkRuntimePackHealth(id));
  return { ok: base.ok && packs.every(({ ok, status }) => ok || status === "not_installed"), base, packs };
}

/**
 * An installed pack takes precedence over what the base or the host provides; only when both are
 * absent is the pack `not_installed`.
 */
export async function checkRuntimePackHealth(id: string): Promise<PackHealth> {
  const spec = packSpec(id);
  if (!spec) return { id, ok: false, status: "unknown", error: "UNKNOWN_PACK" };
  const entry = effectivePackEntry(id);
  if (entry) return await checkRuntimePackHealthAtPath(spec, entry.dir);
  const provided = baseProvidedPackDir(spec);
  if (!provided) return { id, ok: false, status: "not_installed", error: "NOT_INSTALLED" };
  // The window's browser is driven by the base runtime's server.
  const driver = spec.health?.nodeModule;
  // The module is looked up in the application's bundle, and `provided` serves only as the
  // reported path.
  if (driver) return ofChecks(id, provided, [checkLibrary(bundleRuntimeDir(), driver)]);
  return await checkRuntimePackHealthAtPath(spec, provided);
}

/**
 * The first kind that fits decides: a Python probe, then a Node.js module, then LibreOffice, and
 * otherwise the listed executables. The folder is a parameter, so a pack can be checked at a place
 * other than its installed one.
 */
export async function checkRuntimePackHealthAtPath(spec: PackSpec, folder: string): Promise<PackHealth> {
  const { id, probe, health = {} } = spec;
  if (probe) return await checkPythonProbe(id, probe, folder);
  if (health.nodeModule) return checkWebAutomationPack(id, health.nodeModule, folder);
  if (health.kind === "libreoffice") return ofChecks(id, folder, [await checkLibreOfficePack(id, folder)]);
  // The pack's own folder is searched before its path entries. Without a folder the list is empty,
  // `findProgram` returns an empty text, and each executable is reported as missing.
  const folders = folder ? [folder, ...existingIn(folder, spec.pathEntries ?? [])] : [];
  const checks: HealthCheck[] = [];
  for (const { name, args } of health.executables ?? [])
    checks.push(await runExecutable(`${id}:${name}`, findProgram(folders, name), args));
  return ofChecks(id, folder, checks);
}

function ofChecks(id: string, folder: string, checks: readonly HealthCheck[]): PackHealth {
  // The first failed check supplies the error of the pack, while `checks` keeps all results. With
  // no checks nothing has failed, so the pack is ok.
  const failed = checks.find(({ ok }) => !ok);
  const outcome = failed
    ? ({ status: "failed", error: failed.error ?? "FAILED" } as const)
    : ({ status: "ok" } as const);
  return { id, ok: !failed, ...outcome, path: folder, checks };
}

/** Without a folder, the pack lies in the base runtime's Python itself. */
async function checkPythonProbe(id: string, probe: string, folder: string): Promise<HealthCheck> {
  const python = resolveVenvPython();
  if (!python) return missing(id, "PYTHON_RUNTIME_MISSING", folder);
  if (folder && !existsSync(folder)) return missing(id, "PACK_DIR_MISSING", folder);
  // The folder under test comes first, so the probe imports its modules and not those of another
  // installed pack; `distinctFolders` removes it further down if it is listed there too.
  const env = {
    PYTHONPATH: joinSearchPath(distinctFolders([folder || [], getRuntimePythonPaths()].flat())),
    PATH: joinSearchPath([...(folder ? pythonLibraryFolders(folder) : []), process.env.PATH]),
    // Its files are run when they are loaded, so it must not lie where other users can write.
    NUMBA_CACHE_DIR: process.env.NUMBA_CACHE_DIR || userDataPath("numba-cache"),
  };
  // A probe that raises an exception ends Python with a non-zero exit code, which makes the check
  // fail with the traceback as its error.
  const check = await runExecutable(id, python, ["-c", probe], { env, timeoutMs: PYTHON_PROBE_TIMEOUT_MS });
  // The result would otherwise name the Python interpreter as its path, so the pack's folder is
  // put in its place.
  return { ...check, path: folder, probe };
}

/**
 * This check starts nothing. It looks for the folder, the module and the browsers in that order,
 * and the first one absent gives the error and the path.
 */
function checkWebAutomationPack(id: string, nodeModule: string, folder: string): HealthCheck {
  if (!existsSync(folder)) return missing(id, "PACK_DIR_MISSING", folder);
  const packageFile = path.join(folder, "node_modules", nodeModule, "package.json");
  if (!existsSync(packageFile)) return missing(id, "NODE_MODULE_MISSING", packageFile);
  const browsers = path.join(folder, "browsers");
  if (!existsSync(browsers)) return missing(id, "BROWSER_BINARIES_MISSING", browsers);
  return { id, ok: true, status: "ok", path: folder };
}

async function checkLibreOfficePack(id: string, folder: string): Promise<HealthCheck> {
  const soffice = folder && findProgram([folder, ...libreOfficeDirsOfPack(folder)], "soffice");
  // LibreOffice hands a start over to an instance that already runs on the same profile. A new
  // profile for each check keeps it apart from one that the user has open.
  const profile = await mkdtemp(path.join(tmpdir(), "tovix-lo-health-"));
  const args = [...HEADLESS_START, `-env:UserInstallation=${pathToFileURL(profile)}`];
  const options = { env: headlessOfficeEnv(), timeoutMs: LIBREOFFICE_CHECK_TIMEOUT_MS };
  try {
    // The `await` is needed: without it, `finally` would delete the profile while LibreOffice
    // still uses it.
    return await runExecutable(`${id}:soffice`, soffice, args, options);
  } finally {
    // Retries help on Windows, where a file that was just in use may stay locked for a moment.
    await rm(profile, { recursive: true, force: true, maxRetries: 3 });
  }
}
