/** How often something that changes all the time is drawn. */
export interface Pace {
  /** Milliseconds until the next drawing may begin; none are left when it may. */
  wait(): number;
  /** Draws. To be called within an animation frame. */
  draw(run: () => void): void;
}

/** Of the time, this share at most goes into drawing, however much there is to draw or however slow the machine. */
const DRAWING_SHARE = 1 / 4;

export function createPace(shortestMs: number): Pace {
  let next = 0;
  return {
    wait: () => Math.max(0, next - performance.now()),
    draw(run) {
      const from = performance.now();
      next = from + shortestMs;
      run();
      // By then the frame is on its way to the screen, and its layout and painting are known, too.
      setTimeout(() => {
        next = Math.max(next, from + (performance.now() - from) / DRAWING_SHARE);
      });
    },
  };
}
