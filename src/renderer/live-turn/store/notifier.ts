/** Tells listeners that something changed: once for all changes of one frame. */
export interface Notifier {
  subscribe(listener: () => void): () => void;
  notify(): void;
  /** For changes that nobody sees happen: told with the next others, or after a while. */
  notifyLater(): void;
}

/** Runs once, at the next frame. A hidden window has none, so a timer stands by. */
export type Schedule = (run: () => void) => void;

const HIDDEN_WINDOW_MS = 100;
const LATER_MS = 500;

export const atNextFrame: Schedule = (run) => {
  let isDone = false;
  const once = () => {
    if (isDone) return;
    isDone = true;
    run();
  };
  setTimeout(once, HIDDEN_WINDOW_MS);
  requestAnimationFrame(once);
};

export function createNotifier(schedule: Schedule): Notifier {
  const listeners = new Set<() => void>();
  let isScheduled = false;
  let isPlanned = false;
  const flush = () => {
    isScheduled = false;
    for (const listener of [...listeners]) {
      try {
        listener();
      } catch (error) {
        // One broken view must not keep the others from following.
        console.error("[runtime-store] a listener failed:", error);
      }
    }
  };
  const notify = () => {
    if (isScheduled) return;
    isScheduled = true;
    schedule(flush);
  };
  return {
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    notify,
    notifyLater() {
      if (isScheduled || isPlanned) return;
      isPlanned = true;
      setTimeout(() => {
        isPlanned = false;
        notify();
      }, LATER_MS);
    },
  };
}
