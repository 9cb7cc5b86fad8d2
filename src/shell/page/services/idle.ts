import type { PageLink } from "../../internal.ts";
import { IDLE_THRESHOLD_SECONDS } from "../../services/idle-threshold.ts";

/** Chromium's own; the standard library of types doesn't know it. */
interface IdleDetector extends EventTarget {
  readonly userState: "active" | "idle" | null;
  readonly screenState: "locked" | "unlocked" | null;
  start(options: { threshold: number }): Promise<void>;
}

/** Tells the main process when the user has gone and come back. Browsers without a detector tell nothing. */
export async function watchIdleState(link: PageLink): Promise<void> {
  const { IdleDetector } = globalThis as { IdleDetector?: new () => IdleDetector };
  if (!IdleDetector) return;
  const detector = new IdleDetector();
  const report = () => {
    const isIdle = detector.userState === "idle" || detector.screenState === "locked";
    link.call("idle:changed", isIdle).catch((error: unknown) => console.warn("idle state lost:", error));
  };
  detector.addEventListener("change", report);
  await detector.start({ threshold: IDLE_THRESHOLD_SECONDS * 1000 });
  // The page before this one may have gone while the user was away.
  report();
}
