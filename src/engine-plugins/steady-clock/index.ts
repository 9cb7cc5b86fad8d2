import type { Plugin } from "@opencode-ai/plugin";

const trueTime = Date.now;
/** The engine sessions that are at work. */
const atWork = new Set<string>();
let latest = 0;
let ahead = 0;

// Once for all folders.
Date.now = () => {
  const time = trueTime();
  ahead = atWork.size > 0 ? Math.max(ahead, latest - time) : 0;
  latest = time + ahead;
  return latest;
};

/**
 * Keeps the engine's clock from going back while it works. It tells by their times which of its messages is the
 * latest, so after such a change it would take no answer for the last one, and ask the model without end.
 */
export const SteadyClockPlugin: Plugin = async () => ({
  async event({ event }) {
    if (event.type !== "session.status") return;
    const { sessionID, status } = event.properties;
    if (status.type === "idle") atWork.delete(sessionID);
    else atWork.add(sessionID);
  },
});
