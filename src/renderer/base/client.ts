import type { AssistantClient } from "../../shared/channels/index.ts";

declare global {
  var assistantClient: AssistantClient;
}

export const client: AssistantClient = globalThis.assistantClient;
