import type { Page } from "playwright-core";

interface TraceEvent {
  name: string;
  ph: string;
  pid: number;
  tid: number;
  /** Microseconds. */
  ts: number;
  /** Of the thread's own processor time. */
  tdur?: number;
  args: { name?: string };
}

export interface PageTasks {
  /** Milliseconds of processor time that the longest task took. */
  longest: number;
  /** The part of the time that the page's main thread was at work, in percent. */
  busy: number;
}

const BEGIN = "work begins";

/**
 * What the page's main thread does while something happens. Processor time is what counts: whatever else the machine
 * is at, as the tools of the agent, would make the clock tell more.
 */
export async function tasksDuring(page: Page, work: () => Promise<unknown>): Promise<PageTasks> {
  const browser = page.context().browser();
  if (!browser) throw new Error("The page has no browser of its own.");
  await browser.startTracing(page, { categories: ["toplevel", "blink.user_timing"] });
  await page.evaluate((name) => performance.mark(name), BEGIN);
  const from = performance.now();
  await work();
  const took = performance.now() - from;
  const trace = JSON.parse(String(await browser.stopTracing())) as { traceEvents: TraceEvent[] };
  const begin = trace.traceEvents.findLast(({ name }) => name === BEGIN);
  if (!begin) throw new Error("The page's tasks were not noted.");
  const times = trace.traceEvents
    .filter(
      ({ name, pid, tid, ts }) =>
        name.endsWith("RunTask") && pid === begin.pid && tid === begin.tid && ts > begin.ts,
    )
    .map(({ tdur = 0 }) => tdur / 1000);
  const sum = times.reduce((total, time) => total + time, 0);
  return { longest: Math.max(0, ...times), busy: (100 * sum) / took };
}
