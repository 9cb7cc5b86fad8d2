/**
 * Waits for the work at most `limitMs`; then the answer of `whenLate` stands, or what it throws. Only the wait is
 * bounded: the work goes on, and its late result or failure is dropped.
 */
export async function withinTime<Result, const Late>(
  work: Promise<Result>,
  limitMs: number,
  whenLate: () => Late,
): Promise<Result | Late> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, limitMs);
  });
  try {
    return await Promise.race([work, limit.then(whenLate)]);
  } finally {
    clearTimeout(timer);
  }
}

/** Like `withinTime`, for work whose lateness is a failure with this message. */
export function failWhenLate<Result>(
  work: Promise<Result>,
  limitMs: number,
  message: string,
): Promise<Result> {
  return withinTime(work, limitMs, () => {
    throw new Error(message);
  });
}
