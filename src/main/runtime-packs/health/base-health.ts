/*
 * Starts the runtime's programs with `--version`, looks for each listed library on disk, and joins
 * both into one verdict. The programs run one after another, while a library is only looked up and
 * never loaded.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import type { BaseRuntimeHealth, HealthCheck } from "../../../shared/channels/index.ts";
import { bundledNodeModulesDir, bundleRuntimeDir, nodeBinaryPath } from "../../config/index.ts";
import LIBRARIES from "../base-libraries.json" with { type: "json" };
import { resolveBundledRuntimeRoot, resolveBundledUv, resolveVenvPython } from "../base-runtime.ts";
import { missing, runExecutable } from "./run-executable.ts";

/** Node.js and the libraries that the agent's scripts use. Python and uv count where the runtime has them. */
export async function checkBaseRuntimeHealth(): Promise<BaseRuntimeHealth> {
  const root = resolveBundledRuntimeRoot() ?? "";
  const bundle = bundleRuntimeDir();
  // An empty `root` gives null for Python and uv, and a null program is skipped below, not counted
  // as a failure.
  const programs = {
    python: resolveVenvPython(root),
    uv: root ? resolveBundledUv(root) : null,
    node: (bundle && nodeBinaryPath(bundle)) || process.execPath,
  };
  const checks: HealthCheck[] = [];
  for (const [id, program] of Object.entries(programs))
    if (program) checks.push(await runExecutable(id, program, ["--version"]));
  const modules = LIBRARIES.map((library) => ({ ...checkLibrary(bundle, library.module), ...library }));
  const isComplete = modules.every(({ ok, required }) => ok || !required);
  // Without a runtime root the verdict is false, even when Node.js and all libraries pass.
  return { ok: root !== "" && isComplete && checks.every(({ ok }) => ok), root, checks, modules };
}

/**
 * An empty `bundle` is reported as a missing module with an empty path.
 */
export function checkLibrary(bundle: string, name: string): HealthCheck {
  const folder = bundle && path.join(bundledNodeModulesDir(bundle), name);
  return folder && existsSync(path.join(folder, "package.json"))
    ? { id: name, ok: true, status: "ok", path: folder }
    : missing(name, "MODULE_MISSING", folder);
}
