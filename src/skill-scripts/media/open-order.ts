/* A clip takes minutes and is paid for when it is ordered, so the order must outlive a run that is killed. */
import { createHash } from "node:crypto";
import { readFile, rm } from "node:fs/promises";
import path from "node:path";
import { parseJsonObject } from "../../shared/values/index.ts";
import { type HttpRequest, requestJson, type Terminal, writeWhole } from "../base/index.ts";

/** Providers keep a task for a day. */
const KEPT_MS = 20 * 3_600_000;

export interface OpenOrder {
  /** The provider's answer to the order. Where a killed run has placed the same one, the answer that it got. */
  place(order: HttpRequest): Promise<unknown>;
  /** The run has told how the order ended: the same request is a new order from now on. */
  close(): Promise<void>;
}

/** Keeps its note in `folder`. A note that cannot be written or removed fails no run. */
export function openOrder(folder: string, clock: Pick<Terminal, "now" | "pause">): OpenOrder {
  let file = "";
  return {
    async place(order) {
      const digest = createHash("sha256").update(`${order.url}\n${order.body}`).digest("hex");
      file = path.join(folder, `.order-${digest.slice(0, 24)}`);
      const left = parseJsonObject(await readFile(file, "utf8").catch(() => ""));
      const isAbandoned = left && clock.now() - Number(left.orderedAt) < KEPT_MS && !isRunning(left.pid);
      const note = isAbandoned ? left : { answer: await requestJson(clock, order), orderedAt: clock.now() };
      await writeWhole(file, JSON.stringify({ ...note, pid: process.pid })).catch(() => undefined);
      return note.answer;
    },
    async close() {
      if (file) await rm(file, { force: true }).catch(() => undefined);
    },
  };
}

/** Two runs side by side with one request want two clips. */
function isRunning(pid: unknown): boolean {
  try {
    return process.kill(Number(pid), 0);
  } catch {
    return false;
  }
}
