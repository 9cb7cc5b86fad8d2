/* Loads no package: being small is its purpose. */

import { existsSync, readFileSync } from "node:fs";
import type { Readable, Writable } from "node:stream";
import { fileURLToPath } from "node:url";

/** A server's results for "initialize" and "tools/list", as the build has recorded them. */
export type Introduction = Readonly<Record<string, object>>;

const LINE_END = "\n".charCodeAt(0);

/**
 * The engine starts its tool servers for each folder that it opens, and most conversations call few of them. So a
 * server whose list of tools never changes answers from the build's record, and is loaded at the first call.
 */
export async function loadAtFirstCall(
  program: string,
  load: () => Promise<{ serve(): Promise<void> }>,
): Promise<void> {
  const record = fileURLToPath(program).replace(/\.js$/, "-introduction.json");
  // The build starts it without one, to write it.
  const isNeeded =
    !existsSync(record) ||
    (await introduceUntilCalled(JSON.parse(readFileSync(record, "utf8")), process.stdin, process.stdout));
  if (isNeeded) await (await load()).serve();
}

/** Completes with true at the first other request, which stays in the input, and with false when the input ends. */
export function introduceUntilCalled(
  introduction: Introduction,
  input: Readable,
  output: Writable,
): Promise<boolean> {
  const results = new Map(Object.entries({ ...introduction, ping: {} }));
  return new Promise((resolve) => {
    let unread = Buffer.alloc(0);
    const read = () => {
      unread = Buffer.concat([unread, input.read() ?? Buffer.alloc(0)]);
      for (let end = unread.indexOf(LINE_END); end >= 0; end = unread.indexOf(LINE_END)) {
        const { id, method } = JSON.parse(unread.toString("utf8", 0, end)) as {
          id?: unknown;
          method?: string;
        };
        const result = results.get(method ?? "");
        if (id !== undefined && !result) {
          input.off("readable", read).unshift(unread);
          return resolve(true);
        }
        if (result) output.write(`${JSON.stringify({ jsonrpc: "2.0", id, result })}\n`);
        unread = unread.subarray(end + 1);
      }
    };
    input.on("readable", read).once("end", () => resolve(false));
  });
}
