import { errorMessage, getLogger } from "../../../base/index.ts";

const log = getLogger("turn-archive");

/** For what takes time and must not hold up the end of a turn. A failure is logged under the given words. */
export function later(failure: string, action: () => unknown): void {
  setImmediate(async () => {
    try {
      await action();
    } catch (error) {
      log.warn("%s %s", failure, errorMessage(error));
    }
  });
}
