import { errorMessage, getLogger, redactSecrets } from "../../base/index.ts";

export const log = getLogger("opencode-agent-session");

/** A failure's text for the log: engine and gateway texts can carry keys. */
export const failureText = (error: unknown) => redactSecrets(errorMessage(error));

/** For work that nobody waits for: an unhandled failure would end the application. */
export function inBackground(work: Promise<unknown>, failed: string): void {
  work.catch((error: unknown) => log.warn(`${failed}: %s`, failureText(error)));
}
