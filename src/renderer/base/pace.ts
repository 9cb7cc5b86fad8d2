/** How often something that changes all the time is drawn. */
export interface Pace {
  /** Milliseconds until the next drawing may begin, so long after the one before; none are left when it may. */
  wait(apartMs: number): number;
  /** Draws. To be called within an animation frame. */
  draw(run: () => void): void;
}

/** Of the time, this share at most goes into drawing, however much there is to draw or however slow the machine. */
const DRAWING_SHARE = 1 / 4;

export function createPace(): Pace {
  let begun = Number.NEGATIVE_INFINITY;
  let took = 0;
  return {
    wait: (apartMs) => Math.max(0, begun + Math.max(apartMs, took / DRAWING_SHARE) - performance.now()),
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
