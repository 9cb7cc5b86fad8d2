import type { EngineTextReader } from "./engine-prompts.ts";

const LAYER = /<layer>(.*)<\/layer>/s;
const NOTES = "NOTES\n";

/** Stands in for the texts' real owner: `<layer>` holds the user's words, "NOTES" opens a hand-off. */
export const engineTexts: EngineTextReader = {
  hasLayeredEngineText: (text) => text.includes("<prompt>"),
  extractUserOriginalRequest: (text) => LAYER.exec(text)?.[1] ?? "",
  isInternalRecoveryPromptText: (text) => text.includes("<recovery>"),
  analyzeStatusScaffold: (text) => ({ isScaffold: text.includes(NOTES) }),
  stripStatusScaffoldPrefix: (text) =>
    text.startsWith(NOTES)
      ? { text: text.slice(NOTES.length).trim(), stripped: true }
      : { text, stripped: false },
};

export const prompt = (words: string) => `<prompt>be helpful</prompt><layer>${words}</layer>`;

export const minute = (minutes: number) => new Date(minutes * 60_000).toISOString();
