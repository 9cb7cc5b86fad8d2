/** One step of a sequence. A step in the background is started and not waited for. */
export interface Step {
  name: string;
  run(): unknown;
  background?: boolean;
}

/**
 * Runs the steps in their order. One that fails is logged and the others go on: a broken area must not leave the
 * person without the rest. When the test answers false, a newer run has taken over and this one ends.
 */
export async function runSteps(steps: readonly Step[], isCurrent = () => true): Promise<void> {
  for (const { name, run, background } of steps) {
    if (!isCurrent()) return;
    const report = (error: unknown) => console.error(`[start] ${name} failed:`, error);
    try {
      const work = run();
      if (background) Promise.resolve(work).catch(report);
      else await work;
    } catch (error) {
      report(error);
    }
  }
}
