import type { AssistantClient } from "../../shared/channels/index.ts";

declare global {
  var assistantClient: AssistantClient;
}

/** The page's only way into the main process. */
export const client: AssistantClient = globalThis.assistantClient;
