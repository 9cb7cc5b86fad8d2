import type { PageLink } from "../internal.ts";
import type { ShellPower } from "../types.ts";
import { IDLE_THRESHOLD_SECONDS } from "./idle-threshold.ts";

const TICK_MS = 5_000;
/** Shorter gaps are a busy machine or a corrected clock. */
const SLEEP_MS = 15_000;

interface ClockReading {
  wallMs: number;
  monotonicMs: number;
}

/**
 * Whether the machine slept between two readings. On Linux the monotonic clock stands still meanwhile, which
 * tells sleep from a blocked process. Elsewhere it runs on, and only the late tick is left as a sign.
 */
export function hasSlept(
  platform: NodeJS.Platform,
  before: ClockReading,
  now: ClockReading,
  expectedMs: number,
): boolean {
  const wall = now.wallMs - before.wallMs;
  const awake = platform === "linux" ? now.monotonicMs - before.monotonicMs : expectedMs;
  return wall - awake > SLEEP_MS;
}

export function createPower(link: PageLink): ShellPower & { dispose(): void } {
  const resumeListeners = new Set<() => void>();
  let idleSince: number | null = null;
  let last = readClocks();

  link.handle("idle:changed", (idle) => {
    idleSince = idle === true ? performance.now() - IDLE_THRESHOLD_SECONDS * 1000 : null;
  });

  const timer = setInterval(() => {
    const now = readClocks();
    const slept = hasSlept(process.platform, last, now, TICK_MS);
    last = now;
    if (slept) for (const listener of [...resumeListeners]) listener();
  }, TICK_MS);
  timer.unref();

  return {
    idleSeconds: () => (idleSince === null ? 0 : Math.floor((performance.now() - idleSince) / 1000)),
    onResume(listener) {
      resumeListeners.add(listener);
      return () => resumeListeners.delete(listener);
    },
    dispose: () => clearInterval(timer),
  };
}

function readClocks(): ClockReading {
  return { wallMs: Date.now(), monotonicMs: performance.now() };
}
