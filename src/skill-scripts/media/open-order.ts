/* What is ordered is paid for at once, so an order must outlive a run that is killed, or that fails before it has the result. */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { readdir, readFile, rm, stat } from "node:fs/promises";
import { uptime } from "node:os";
import path from "node:path";
import { generatedMediaPaths } from "../../shared/generated-media/index.ts";
import { type LooseRecord, parseJsonObject, textOf } from "../../shared/values/index.ts";
import {
  errorText,
  type HttpRequest,
  inLanguage,
  mayHaveArrived,
  requestJson,
  type Terminal,
  writeWhole,
} from "../base/index.ts";

/** Providers keep a task for a day. */
const KEPT_MS = 20 * 3_600_000;
/** No run works longer, whatever the list of processes says. */
const LONGEST_RUN_MS = 3_600_000;
const PAUSE_MS = 1000;

/** The provider has taken the order, and this run could not get or save what it made. */
export class UndeliveredOrder extends Error {}

/** The order was sent, and no answer came. */
export class UnansweredOrder extends Error {}

/** Nobody was left to take what an earlier run has made from the same order. */
export class FinishedOrder extends Error {
  /** The block that it printed. */
  readonly content: string;

  constructor(content: string) {
    super();
    this.content = content;
  }
}

/** Sends an order once and answers what came back, as JSON. */
type SendOrder = (order: HttpRequest) => Promise<unknown>;

export interface OpenOrder {
  /**
   * The provider's answer to the order. Where an earlier run has left the same one open, the answer that it got.
   * Throws an `UnansweredOrder` before anything is ordered again that may have been paid for.
   */
  place(order: HttpRequest, sendOrder?: SendOrder): Promise<unknown>;
  /** Leaves the order to the next run with the same request. False after such a run: what failed twice may be gone. */
  leaveOpen(): Promise<boolean>;
  /** The same request is a new order from now on, unless nobody is there to hear of this one. `made` is the printed block. */
  close(made: string): Promise<void>;
}

interface OrderTerminal extends Pick<Terminal, "env" | "now" | "pause" | "callerGone"> {
  logProgress(english: string, chinese: string): void;
}

/** Keeps its note in `folder`. A note that cannot be written or removed fails no run. */
export function openOrder(folder: string, terminal: OrderTerminal): OpenOrder {
  const isDeserted = () => terminal.callerGone?.aborted === true;
  /** Null without an order, and for one that is left to others. */
  let file: string | null = null;
  let note: LooseRecord = {};
  let isTakenOver = false;
  let written = Promise.resolve(true);

  /** One after the other, or the note could end in an earlier state. */
  const write = (running: LooseRecord) => {
    const [target, content] = [file, JSON.stringify({ ...note, ...running })];
    written = written.then(async () => {
      if (!target) return false;
      return writeWhole(target, content).then(
        () => true,
        () => false,
      );
    });
    return written;
  };
  const keep = () => write({ pid: process.pid, isDeserted: isDeserted() });
  const forget = async () => {
    const target = file;
    file = null;
    await written;
    if (target) await rm(target, { force: true }).catch(() => undefined);
  };
  terminal.callerGone?.addEventListener("abort", () => file && void keep());

  async function order(request: HttpRequest, sendOrder: SendOrder): Promise<void> {
    note = { orderedAt: terminal.now() };
    await keep();
    try {
      note = { answer: await sendOrder(request), orderedAt: terminal.now() };
    } catch (error) {
      if (mayHaveArrived(error)) throw new UnansweredOrder(errorText(error));
      await forget();
      throw error;
    }
  }

  return {
    async place(request, sendOrder = (sent) => requestJson(terminal, sent)) {
      const digest = createHash("sha256").update(`${request.url}\n${request.body}`).digest("hex");
      const place = path.join(folder, digest.slice(0, 24));
      const left = await orderLeftIn(place, terminal);
      if (!left && isDeserted()) throw new Error("Stopped before anything was ordered.");
      file = place;
      if (left) {
        isTakenOver = true;
        note = left;
        if (!("answer" in left)) throw new UnansweredOrder(cutOffText(terminal));
        terminal.logProgress(
          "An earlier run has ordered this already. Nothing new is ordered or paid for.",
          "先前的运行已提交过同一订单。这次没有重新下单，也不会再计费。",
        );
        const made = textOf(left.made);
        if (made && generatedMediaPaths(made).every((one) => existsSync(one))) throw new FinishedOrder(made);
      } else await order(request, sendOrder);
      await keep();
      await removeOldNotes(folder, terminal.now()).catch(() => undefined);
      return note.answer;
    },
    async leaveOpen() {
      if (!file || isTakenOver || !(await write({}))) return false;
      file = null;
      return true;
    },
    async close(made) {
      if (isDeserted() && (made || !("answer" in note))) {
        note = { ...note, ...(made && { made }) };
        await write({});
      } else await forget();
    },
  };
}

const cutOffText = (terminal: OrderTerminal) =>
  inLanguage(
    terminal,
    "An earlier run has sent this very order, and was cut off before the provider answered. Nothing has been ordered now.",
    "先前的运行已发出同一订单，但在服务商答复前中断。这次没有重新下单。",
  );

/** Null when there is none. One for which a run still waits that has lost its caller is waited for. */
async function orderLeftIn(file: string, terminal: OrderTerminal): Promise<LooseRecord | null> {
  for (;;) {
    const left = parseJsonObject(await readFile(file, "utf8").catch(() => ""));
    const now = terminal.now();
    if (!left || now - Number(left.orderedAt) >= KEPT_MS) return null;
    const { pid: _, isDeserted, ...note } = left;
    if (!isAtWork(left, now)) return note;
    // Two runs side by side with one request want two results.
    if (!isDeserted) return null;
    await terminal.pause(PAUSE_MS);
  }
}

/** A note may hold a whole picture, and nobody may ever ask for that one again. */
async function removeOldNotes(folder: string, now: number): Promise<void> {
  for (const name of await readdir(folder)) {
    const file = path.join(folder, name);
    if (now - (await stat(file)).mtimeMs > KEPT_MS) await rm(file, { force: true });
  }
}

/** After a restart of the machine the number is another program's. */
function isAtWork({ pid, orderedAt }: LooseRecord, now: number): boolean {
  if (pid === undefined || Number(orderedAt) < now - Math.min(uptime() * 1000, LONGEST_RUN_MS)) return false;
  try {
    return process.kill(Number(pid), 0);
  } catch {
    return false;
  }
}
