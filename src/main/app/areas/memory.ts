import { type ChannelContext, registerMemoryChannels } from "../../channels/index.ts";
import { memory } from "../../pending/memory.ts";
import type { SkillsArea } from "./skills.ts";

export function wireMemory(app: ChannelContext & SkillsArea): void {
  registerMemoryChannels({ ...app, memory, skills: app.skills.services });
}
