/* What is ordered is paid for at once, so an order must outlive a run that is killed, or that fails before it has the result. */
import { createHash } from "node:crypto";
import { readdir, readFile, rm, stat } from "node:fs/promises";
import { uptime } from "node:os";
import path from "node:path";
import { type LooseRecord, parseJsonObject } from "../../shared/values/index.ts";
import { type HttpRequest, requestJson, type Terminal, writeWhole } from "../base/index.ts";

/** Providers keep a task for a day. */
const KEPT_MS = 20 * 3_600_000;

/** The provider has taken the order, and this run could not get or save what it made. */
export class UndeliveredOrder extends Error {}

/** Sends an order once and answers what came back, as JSON. */
type SendOrder = (order: HttpRequest) => Promise<unknown>;

export interface OpenOrder {
  /** The provider's answer to the order. Where an earlier run has left the same one open, the answer that it got. */
  place(order: HttpRequest, sendOrder?: SendOrder): Promise<unknown>;
  /** Leaves the order to the next run with the same request. False after such a run: what failed twice may be gone. */
  leaveOpen(): Promise<boolean>;
  /** The same request is a new order from now on, unless this one was left open. */
  close(): Promise<void>;
}

/** Keeps its note in `folder`. A note that cannot be written or removed fails no run. */
export function openOrder(folder: string, clock: Pick<Terminal, "now" | "pause">): OpenOrder {
  /** Null without an order, and for one that was left open. */
  let file: string | null = null;
  /** Null when an earlier run has left it already. */
  let noteToLeave: object | null = null;
  return {
    async place(order, sendOrder = (sent) => requestJson(clock, sent)) {
      const digest = createHash("sha256").update(`${order.url}\n${order.body}`).digest("hex");
      file = path.join(folder, digest.slice(0, 24));
      const left = parseJsonObject(await readFile(file, "utf8").catch(() => ""));
      const now = clock.now();
      const isAbandoned = left && now - Number(left.orderedAt) < KEPT_MS && !isAtWork(left, now);
      const note = isAbandoned ? left : { answer: await sendOrder(order), orderedAt: clock.now() };
      await writeWhole(file, JSON.stringify({ ...note, pid: process.pid })).catch(() => undefined);
      await removeOldNotes(folder, clock.now()).catch(() => undefined);
      noteToLeave = isAbandoned ? null : note;
      return note.answer;
    },
    async leaveOpen() {
      if (!file || !noteToLeave) return false;
      try {
        await writeWhole(file, JSON.stringify(noteToLeave));
        file = null;
        return true;
      } catch {
        return false;
      }
    },
    async close() {
      if (file) await rm(file, { force: true }).catch(() => undefined);
    },
  };
}

/** A note may hold a whole picture, and nobody may ever ask for that one again. */
async function removeOldNotes(folder: string, now: number): Promise<void> {
  for (const name of await readdir(folder)) {
    const file = path.join(folder, name);
    if (now - (await stat(file)).mtimeMs > KEPT_MS) await rm(file, { force: true });
  }
}

/** Two runs side by side with one request want two results. After a restart of the machine the number is another program's. */
function isAtWork({ pid, orderedAt }: LooseRecord, now: number): boolean {
  if (pid === undefined || Number(orderedAt) < now - uptime() * 1000) return false;
  try {
    return process.kill(Number(pid), 0);
  } catch {
    return false;
  }
}
