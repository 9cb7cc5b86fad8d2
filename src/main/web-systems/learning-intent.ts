import { oneLine } from "../../shared/values/index.ts";
import { vocabulariesOf } from "../words/index.ts";
import RULES from "./learning-rules.json" with { type: "json" };
import LISTS from "./learning-words.json" with { type: "json" };

const WORDS = vocabulariesOf(LISTS);
const ADDRESSES = /https?:\/\/[^\s)）"'<>]+/gi;
/** Chinese follows an address without a blank. */
const ADDRESSES_ALONE = /https?:\/\/[!-~]+/gi;
const CLAUSE_END = /[\n,.;!?，。；！？،؟]|\b(?:and|then)\b|然后|并且?|ثم/i;
const LONGEST_REQUEST = 1_500;

/** Whether a message asks for a web system to be learned. It names a system or an address, and what to do with it. */
export function looksLikeWebSystemLearningIntent(text: string, files: readonly unknown[] = []): boolean {
  const request = oneLine(text);
  if (files.length || request.length > LONGEST_REQUEST) return false;
  // The "learn" inside an address asks for nothing, and an address ends a clause.
  const prose = request.replace(ADDRESSES_ALONE, "\n");
  const namesSystem = prose !== request || WORDS.system.occursIn(prose);
  if (!namesSystem) return false;
  // "能不能" and "可不可以" ask for it, where "不能" says that it cannot be done.
  const asked = prose.replace(/([\u3400-\u9fff])不\1/g, "$1");
  const wish = WORDS.otherSense.replaceIn(WORDS.systemNamedAfter.replaceIn(asked, "系统"), "…");
  return WORDS.order.occursIn(wish) || wish.split(CLAUSE_END).some(opensWithAction);
}

/** Only words of asking may stand before the verb: "how do I connect" and "a site to learn Spanish" order nothing. */
function opensWithAction(clause: string): boolean {
  const rest = `${clause.trim()} `;
  if (WORDS.action.lengthAtStartOf(rest) > 0) return true;
  const leadLength = WORDS.lead.lengthAtStartOf(rest);
  return leadLength > 0 && opensWithAction(rest.slice(leadLength));
}

/** What the engine gets in place of such a message. */
export function buildWebSystemLearningPrompt(text: string): string {
  const request = oneLine(text);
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
