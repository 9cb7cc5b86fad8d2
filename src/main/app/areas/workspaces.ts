import { type ChannelContext, registerWorkspaceChannels } from "../../channels/index.ts";
import type { TurnsArea } from "./turns.ts";

export function wireWorkspaces(app: ChannelContext & TurnsArea): void {
  registerWorkspaceChannels({ ...app, workspaceVersionService: null });
}
