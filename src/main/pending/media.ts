import type { ShellSchemes } from "../../shell/index.ts";

/** Addresses of stored and local media: the page shows none yet. */
export function installMediaSchemes(_schemes: ShellSchemes): void {
  // Unknown addresses are answered by the shell itself.
}
