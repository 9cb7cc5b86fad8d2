/** How often something that changes all the time is drawn. */
export interface Pace {
  /** Milliseconds until the next drawing may begin, so long after the one before; none are left when it may. */
  wait(apartMs: number): number;
  /** Draws. To be called within an animation frame. */
  draw(run: () => void): void;
}

/** Of the time, this share at most goes into drawing, however much there is to draw. */
const DRAWING_SHARE = 1 / 4;
/** On a machine that was slow for a moment, words that have arrived would wait for seconds otherwise. */
const LONGEST_BREAK_MS = 250;

export function createPace(): Pace {
  let begun = Number.NEGATIVE_INFINITY;
  let took = 0;
  return {
    wait(apartMs) {
      const share = Math.min(took / DRAWING_SHARE, took + LONGEST_BREAK_MS);
      return Math.max(0, begun + Math.max(apartMs, share) - performance.now());
    },
    draw(run) {
      const from = performance.now();
      begun = from;
      run();
      // By then the frame is on its way to the screen, and its layout and painting are known, too.
      setTimeout(() => {
        took = performance.now() - from;
      });
    },
  };
}

/** For what can wait until the page has nothing else to do. */
export const untilIdle = (atMostMs: number): Promise<unknown> =>
  new Promise((resolve) => requestIdleCallback(resolve, { timeout: atMostMs }));
