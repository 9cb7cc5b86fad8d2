/**
 * Counts its own draws, so equal seeds repeat the same numbers.
 */
export function seededRandom(seed: number): () => number {
  let draws = 0;
  return () => {
    draws += 1;
    return Math.abs(Math.sin(seed + draws * 7919) * 10_000) % 1;
  };
}
