/*
 * Registers the workspace channels. The turns and the version service must be wired before, as the
 * channels receive both.
 */
import { type ChannelContext, registerWorkspaceChannels } from "../../channels/index.ts";
import type { TurnsArea } from "./turns.ts";
import type { WorkspaceVersionsArea } from "./workspace-versions.ts";

export function wireWorkspaces(app: ChannelContext & TurnsArea & WorkspaceVersionsArea): void {
  registerWorkspaceChannels(app);
}
