/** Gets whole percents, each at most once. */
export type OnProgress = (percent: number) => void;

/** Answers the function that takes each count of bytes done. */
export function trackProgress(sizes: readonly number[], onProgress?: OnProgress): (bytes: number) => void {
  const total = sizes.reduce((sum, size) => sum + size, 1);
  let done = 1;
  let told = -1;
  return (bytes) => {
    done += bytes;
    const percent = Math.min(100, Math.floor((100 * done) / total));
    if (percent > told) onProgress?.(percent);
    told = percent;
  };
}
