import type { ChildProcess } from "node:child_process";
import { lstat, stat } from "node:fs/promises";
import path from "node:path";
import { parseUrl } from "../../shared/addresses/index.ts";
import type { ShellSystem } from "../types.ts";
import { revealCommands } from "./reveal.ts";
import { runsWell } from "./run-program.ts";

const EXTERNAL_SCHEMES = new Set(["http:", "https:", "mailto:"]);
/** An opener that fails says so at once; one that still runs after this time shows the file itself. */
const OPENER_VERDICT_MS = 2_000;

export function createSystem(): ShellSystem {
  return {
    async openExternal(address) {
      await launch(externalAddress(address));
    },
    async openPath(filePath) {
      const target = path.resolve(filePath);
      await stat(target);
      await launch(target);
    },
    async revealPath(filePath) {
      const target = path.resolve(filePath);
      await lstat(target);
      for (const command of revealCommands(process.platform, target)) {
        if (await runsWell(command)) return;
      }
      await launch(path.dirname(target));
    },
    async trash(...filePaths) {
      const targets = filePaths.map((filePath) => path.resolve(filePath));
      // A missing file would pass for a trashed one, and a name with `*` for a pattern.
      for (const target of targets) await lstat(target);
      const { default: trash } = await import("trash");
      await trash(targets, { glob: false });
    },
  };
}

/** Parsed and written anew, so that the opener never sees the text as it came in. */
export function externalAddress(address: string): string {
  const url = parseUrl(address);
  if (!url || !EXTERNAL_SCHEMES.has(url.protocol)) {
    throw new Error(`Only web and mail addresses are opened outside, not this one: ${address.slice(0, 200)}`);
  }
  return url.href;
}

async function launch(target: string): Promise<void> {
  const code = await exitCodeWithin(await startOpener(target), OPENER_VERDICT_MS);
  if (code) throw new Error(`The system found no program to open ${target} (exit code ${code}).`);
}

/** The desktop's own `xdg-open` first; the package brings another for systems without one. */
async function startOpener(target: string): Promise<ChildProcess> {
  const { default: open } = await import("open");
  if (process.platform !== "linux") return open(target);
  try {
    return await open(target, { app: { name: "xdg-open" } });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    return open(target);
  }
}

function exitCodeWithin(child: ChildProcess, milliseconds: number): Promise<number | null> {
  if (child.exitCode !== null) return Promise.resolve(child.exitCode);
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve(null), milliseconds);
    child.once("exit", (code) => {
      clearTimeout(timer);
      resolve(code);
    });
  });
}
