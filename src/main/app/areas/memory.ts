import { type ChannelContext, registerMemoryChannels } from "../../channels/index.ts";
import { memory } from "../../pending/memory.ts";
import { skills } from "../../pending/skills.ts";

export function wireMemory(app: ChannelContext): void {
  registerMemoryChannels({ ...app, memory, skills });
}
