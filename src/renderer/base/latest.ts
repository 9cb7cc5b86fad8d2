/**
 * Tells a late answer from the latest one. Whoever waits for something begins first and, after each wait,
 * goes on only while the answered test still holds:
 *
 *     const isCurrent = switches.begin();
 *     const page = await load(id);
 *     if (!isCurrent()) return;
 */
export interface Latest {
  /** Makes every earlier test answer false. */
  begin(): () => boolean;
}

export function createLatest(): Latest {
  let current = 0;
  return {
    begin() {
      current += 1;
      const mine = current;
      return () => mine === current;
    },
  };
}
