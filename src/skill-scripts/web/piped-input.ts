/*
 * Reads one JSON value from stdin, rejecting an interactive terminal, empty input and text that
 * does not parse.
 */
import type { Terminal } from "../base/index.ts";

export async function readPipedJson(terminal: Terminal): Promise<unknown> {
  if (terminal.isInteractive) throw new Error("No input provided. Pipe JSON to stdin.");
  const input = await terminal.readInput();
  if (!input) throw new Error("No input received on stdin. Provide JSON input via pipe.");
  return JSON.parse(input);
}
