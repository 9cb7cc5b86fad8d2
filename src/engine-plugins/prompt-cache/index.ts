import type { Plugin } from "@opencode-ai/plugin";
import { CHANGING_GUIDANCE_MARK } from "../../shared/engine-plugins/index.ts";

/**
 * Anthropic's protocol caches up to marked blocks, and the engine marks each of the first two system texts. As one
 * text, tools and guide would be paid for again whenever a file comes or goes. Other protocols cache the longest
 * beginning by themselves, and some of their services refuse a second system message.
 */
export const PromptCachePlugin: Plugin = async () => ({
  async "experimental.chat.system.transform"({ model }, { system }) {
    const [text = "", ...others] = system;
    const end = text.lastIndexOf(CHANGING_GUIDANCE_MARK);
    if (model.api.npm !== "@ai-sdk/anthropic" || others.length > 0 || end <= 0) return;
    system.splice(0, 1, text.slice(0, end).trimEnd(), text.slice(end));
  },
});
