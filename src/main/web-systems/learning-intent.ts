import { vocabulariesOf } from "../words/index.ts";
import RULES from "./learning-rules.json" with { type: "json" };
import LISTS from "./learning-words.json" with { type: "json" };

const WORDS = vocabulariesOf(LISTS);
const ADDRESSES = /https?:\/\/[^\s)）"'<>]+/gi;
/** Chinese follows an address without a blank. */
const ADDRESSES_ALONE = /https?:\/\/[!-~]+/gi;
const LONGEST_REQUEST = 1_500;

const normalized = (text: string) => text.replace(/\s+/g, " ").trim();

/** Whether a message asks for a web system to be learned. It names a system or an address, and what to do with it. */
export function looksLikeWebSystemLearningIntent(text: string, files: readonly unknown[] = []): boolean {
  const request = normalized(text);
  if (files.length || request.length > LONGEST_REQUEST) return false;
  // The "learn" inside an address asks for nothing.
  const prose = request.replace(ADDRESSES_ALONE, " ");
  const namesSystem = prose !== request || WORDS.system.occursIn(prose);
  return namesSystem && WORDS.action.occursIn(WORDS.otherSense.replaceIn(prose, " "));
}

/** What the engine gets in place of such a message. */
export function buildWebSystemLearningPrompt(text: string): string {
  const request = normalized(text);
  const entry = request.match(ADDRESSES)?.[0];
  return [
    RULES.opening,
    "原始需求：",
    ...(request ? [request] : []),
    ...(entry ? ["", `用户提到的入口地址：${entry.replace(/[，。；！？、].*/, "")}`] : []),
    RULES.directive,
    ...RULES.rules.map((rule, index) => `${index + 1}. ${rule}`),
    RULES.closing,
  ].join("\n");
}
