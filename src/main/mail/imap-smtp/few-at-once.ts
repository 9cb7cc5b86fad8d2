import { errorCode } from "../../base/index.ts";
import { NOT_REACHED } from "./connection.ts";

/** Many servers admit ten connections of a user, and the user's own mail program holds some. */
const MOST_AT_ONCE = 4;

interface Line {
  running: number;
  readonly waiting: { readonly begin: () => void; readonly fail: (error: unknown) => void }[];
}

const lines = new Map<string, Line>();

/**
 * Runs `work` when fewer than four others run for the same account: a model reads dozens of mails in one step, and
 * a server refuses those beyond its limit as if the password were wrong. Whoever waits for a server that turns out not
 * to answer fails with the first, since each would wait as long.
 */
export async function fewAtOnce<Result>(account: string, work: () => Promise<Result>): Promise<Result> {
  const line = lines.get(account) ?? { running: 0, waiting: [] };
  lines.set(account, line);
  if (line.running < MOST_AT_ONCE) line.running += 1;
  else await new Promise<void>((begin, fail) => line.waiting.push({ begin, fail }));
  try {
    return await work();
  } catch (error) {
    if (NOT_REACHED.test(errorCode(error))) for (const { fail } of line.waiting.splice(0)) fail(error);
    throw error;
  } finally {
    // A place is handed on, so the number stays.
    const next = line.waiting.shift();
    if (next) next.begin();
    else line.running -= 1;
  }
}
