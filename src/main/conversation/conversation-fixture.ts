import type { EngineTextReader } from "./engine-prompts.ts";

const LAYER = /<layer>(.*)<\/layer>/s;

/** Stands in for the texts' real owner: `<layer>` holds the user's words. */
export const engineTexts: EngineTextReader = {
  extractUserOriginalRequest: (text) => LAYER.exec(text)?.[1] ?? "",
  isInternalRecoveryPromptText: (text) => text.includes("<recovery>"),
};

export const prompt = (words: string) => `<prompt>be helpful</prompt><layer>${words}</layer>`;

export const minute = (minutes: number) => new Date(minutes * 60_000).toISOString();
