import { inspect } from "node:util";
import { getLogger, redactSecrets } from "../base/index.ts";

const log = getLogger("last-error");
const describe = (error: unknown) => redactSecrets(inspect(error));

/**
 * Catches what nothing else did. After a rejection that nobody waited for, the work goes on: only that one promise
 * is lost. After an exception no state can be trusted, so `onFatal` is called, once, to end the application.
 */
export function catchLastErrors(onFatal: (error: unknown) => void): void {
  // A closed pipe or a full disk under the log is no reason to stop working, and there is nowhere to say it.
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => undefined);
  process.on("unhandledRejection", (reason) => log.error("unhandled rejection: %s", describe(reason)));
  let isEnding = false;
  process.on("uncaughtException", (error) => {
    log.error("uncaught exception: %s", describe(error));
    if (isEnding) return;
    isEnding = true;
    onFatal(error);
  });
}
