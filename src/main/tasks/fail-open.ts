import { errorMessage, getLogger } from "../base/index.ts";

/**
 * A turn goes on without its bookkeeping: the answered function logs what a step throws, under a warning whose last
 * placeholder is the error's message, and answers null.
 */
export function failsOpen(loggerName: string) {
  const log = getLogger(loggerName);
  return <Result>(warning: string, step: () => Result): Result | null => {
    try {
      return step();
    } catch (error) {
      log.warn(warning, errorMessage(error));
      return null;
    }
  };
}
