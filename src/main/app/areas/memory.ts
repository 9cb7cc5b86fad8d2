import { type ChannelContext, registerMemoryChannels } from "../../channels/index.ts";
import type { SkillsArea } from "./skills.ts";

export function wireMemory(app: ChannelContext & SkillsArea): void {
  registerMemoryChannels({ ...app, skills: app.skills.services });
}
