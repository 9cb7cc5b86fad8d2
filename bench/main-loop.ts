import type { Page } from "playwright-core";

/** The longest time that a request of the page waits for the main process while something happens, in ms. */
export async function longestWaitDuring<Result>(
  page: Page,
  work: () => Promise<Result>,
): Promise<{ longest: number; result: Result }> {
  const watch = await page.evaluateHandle(() => {
    let isOver = false;
    const longest = (async () => {
      let waited = 0;
      while (!isOver) {
        const asked = performance.now();
        await globalThis.assistantClient.getAppVersion();
        waited = Math.max(waited, performance.now() - asked);
        await new Promise((resolve) => setTimeout(resolve, 10));
      }
      return waited;
    })();
    return () => {
      isOver = true;
      return longest;
    };
  });
  const result = await work();
  return { longest: await watch.evaluate((end) => end()), result };
}
