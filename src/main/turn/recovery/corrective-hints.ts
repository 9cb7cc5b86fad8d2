/*
 * Supplies the text that tells a model to repeat a tool call properly after it wrote the call as
 * prose. The wording is fixed in two languages, and the model's recipes decide between them.
 */
import type { ModelRecipes } from "../../../shared/records/index.ts";

/** For a model that wrote its tool call into the answer. */
const CORRECTIVE_HINT = [
  "[system correction] Your previous reply wrote a tool call as plain text — any tool-call markup in the text channel (e.g. <tool_call>, <function=...>, <invoke name=...>, <parameter ...>, or special-token forms like ｜｜…｜｜). That text is NOT executed — nothing happened.",
  "Retry now and follow these rules strictly:",
  "1. To use a tool, emit a NATIVE structured tool/function call through the tool-calling interface. Never write tool-call markup, XML, or raw JSON inside your text reply.",
  "2. Make one tool call at a time and wait for its result before the next step.",
  "3. If you cannot make tool calls, answer the user directly in plain text, with no tool markup at all.",
].join("\n");

/**
 * Says the same as the English text, rule for rule. A change to one has to be made in the other,
 * or models get different rules depending on their language.
 */
const CORRECTIVE_HINT_ZH = [
  "[系统纠正] 你上一条回复把工具调用写成了纯文本——任何在正文里出现的工具调用标记（例如 <tool_call>、<function=...>、<invoke name=...>、<parameter ...>，或 ｜｜…｜｜ 之类的特殊 token 形式）。这些文本不会被执行——什么都没有发生。",
  "现在重试，并严格遵守：",
  "1. 需要使用工具时，必须通过工具调用接口发起原生的结构化调用，绝不能在文本回复里写工具调用标记、XML 或 JSON。",
  "2. 一次只调用一个工具，等拿到结果再进行下一步。",
  "3. 如果无法发起工具调用，就直接用纯文本回答用户，不要包含任何工具标记。",
].join("\n");

/** The language in which the active model follows instructions best, as its probe found out. */
export const instructionLanguage = (recipes: ModelRecipes): "zh" | "en" =>
  recipes.instructionLanguage === "zh" ? "zh" : "en";

/**
 * Goes through `instructionLanguage`, so a recipe with no language, or with one other than "zh",
 * gets the English text.
 */
export const correctiveHintFor = (recipes: ModelRecipes): string =>
  instructionLanguage(recipes) === "zh" ? CORRECTIVE_HINT_ZH : CORRECTIVE_HINT;
