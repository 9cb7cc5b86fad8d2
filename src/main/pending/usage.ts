import type { UsageServices } from "../turn/index.ts";

/** Use is not counted. */
export const usage: UsageServices = {
  recordUserSend: () => undefined,
};
