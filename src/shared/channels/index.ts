import { agentRuntimeMembers } from "./agent-runtime.ts";
import { applicationMembers } from "./application.ts";
import { characterWorldsMembers } from "./characters/index.ts";
import { connectorMembers } from "./connectors.ts";
import { conversationMembers } from "./conversations.ts";
import { engineSettingsMembers } from "./engine-settings.ts";
import { fileTreeMembers } from "./file-tree.ts";
import { fileMembers } from "./files.ts";
import { jobMembers } from "./jobs.ts";
import type { ClientOf } from "./member.ts";
import { memoryMembers } from "./memory.ts";
import { modelMembers } from "./models.ts";
import { phoneMembers } from "./phone.ts";
import { runtimePackMembers } from "./runtime-packs.ts";
import { scheduledTaskMembers } from "./scheduled-tasks.ts";
import { serviceMembers } from "./service.ts";
import { skillMembers } from "./skills.ts";
import { turnMembers } from "./turns.ts";
import { voiceMembers } from "./voice.ts";
import { workspacePackMembers } from "./workspace-packs.ts";
import { workspaceMembers } from "./workspaces.ts";

export type * from "./agent-runtime.ts";
export type * from "./application.ts";
export type * from "./characters/index.ts";
export { REPLY_STRATEGIES } from "./characters/index.ts";
export type * from "./connectors.ts";
export type * from "./conversations.ts";
export type * from "./engine-settings.ts";
export type * from "./file-tree.ts";
export type * from "./files.ts";
export type * from "./jobs.ts";
export type * from "./member.ts";
export { channelsToServe, isMember } from "./member.ts";
export type * from "./memory.ts";
export type * from "./models.ts";
export type * from "./phone.ts";
export type * from "./result.ts";
export type * from "./runtime-packs.ts";
export type * from "./scheduled-tasks.ts";
export type * from "./service.ts";
export { FEEDBACK_LIMITS } from "./service.ts";
export type * from "./skills.ts";
export type * from "./turns.ts";
export type * from "./voice.ts";
export type * from "./workspace-packs.ts";
export type * from "./workspaces.ts";

/** Every channel between page and main process, under the name by which the page calls it. */
export const assistantMembers = {
  ...applicationMembers,
  ...turnMembers,
  ...memoryMembers,
  ...scheduledTaskMembers,
  ...jobMembers,
  ...modelMembers,
  ...engineSettingsMembers,
  ...connectorMembers,
  ...skillMembers,
  ...conversationMembers,
  ...workspaceMembers,
  ...workspacePackMembers,
  ...fileMembers,
  ...fileTreeMembers,
  ...serviceMembers,
  ...runtimePackMembers,
  ...phoneMembers,
  ...voiceMembers,
  agentRuntime: agentRuntimeMembers,
  characterWorlds: characterWorldsMembers,
};

/** Members that the page's half of the shell answers by itself, without a channel. */
export interface ShellMembers {
  /** The local path of a dropped, pasted or picked file; empty when it has none. Never rejects. */
  getPathForFile(file: File): Promise<string>;
  /** Where code that reads bytes gets those of an `app-file` or `app-blob` address; any other as it is. */
  loopbackAddress(url: string): string;
  /**
   * Called with false when the main process is lost, and with true when it is there again. What it pushed in
   * between is gone, so the page then reads its state anew. Answers how to end the subscription.
   */
  onConnection(listener: (isConnected: boolean) => void): () => void;
}

/** All that the page can reach of the main process. */
export type AssistantClient = ClientOf<typeof assistantMembers> & ShellMembers;
