import type { Terminal } from "../../../base/index.ts";

/** The turn's timeline shows the latest such line of a running program. */
export function reportProgress(terminal: Pick<Terminal, "report">, progress: object): void {
  terminal.report(`[tovix-progress] ${JSON.stringify(progress)}`);
}
