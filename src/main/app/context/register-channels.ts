/*
 * Hands the same context to each group of channels, so that they all work on one set of managers
 * and stores. Meant for a single call: nothing here remembers that the channels were registered
 * before.
 */
import {
  registerAgentRuntimeChannels,
  registerApplicationChannels,
  registerConversationChannels,
  registerFileChannels,
  registerMemoryChannels,
  registerSendChannels,
  registerTurnControlChannels,
  registerWorkspaceChannels,
} from "../../channels/index.ts";
import type { ApplicationContext } from "./create-context.ts";

/** Every group of page channels, each served once. */
export function registerChannels(context: ApplicationContext): void {
  registerApplicationChannels(context);
  registerFileChannels(context);
  registerWorkspaceChannels(context);
  registerConversationChannels(context);
  registerSendChannels(context);
  registerTurnControlChannels(context);
  registerMemoryChannels(context);
  registerAgentRuntimeChannels(context);
}
