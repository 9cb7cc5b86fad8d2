import type { ToolEntry } from "../../../../shared/records/index.ts";
import { $, el, t, typeInstead, typeText } from "../../../base/index.ts";
import { optionButton, type QuestionOption, questionOptions } from "../../prompts/index.ts";
import { exchangesOf } from "./exchanges.ts";

/** What the agent asked and what the person answered, which is as much part of the conversation as any message. */
export function renderQuestionEntry(entry: ToolEntry): HTMLElement | null {
  // While it waits, a card asks.
  if (entry.status === "running") return null;
  const block = el("div", "assistant-question-entry");
  for (const { question, answer, ...asked } of exchangesOf(entry)) {
    const options = questionOptions(asked);
    block.append(
      el("p", "assistant-question-text", { dir: "auto", textContent: question }),
      el("p", "assistant-question-answer", {
        dir: "auto",
        textContent: answer ?? t("question.unanswered"),
      }),
    );
    block.lastElementChild?.classList.toggle("is-missing", answer === null);
    if (answer === null && options.length > 0)
      block.lastElementChild?.before(offer(options, Boolean(asked.multiple)));
  }
  return block.childElementCount > 0 ? block : null;
}

/** The card is gone with its turn, but the model still knows its question: what is chosen now becomes the next message. */
function offer(options: readonly QuestionOption[], takesSeveral: boolean): HTMLElement {
  const list = el("div", "assistant-question-options");
  const isChoice = (text: string) => options.some(({ label }) => label === text);
  for (const option of options) {
    const button = optionButton(option);
    button.addEventListener("click", () => {
      const input = $("promptInput");
      if (!(input instanceof HTMLTextAreaElement)) return;
      // What the user has written stays, and so do the answers to other questions.
      const isOnlyChoice = !takesSeveral && isChoice(input.value);
      if (isOnlyChoice || !input.value) return typeInstead(input, option.label);
      const end = input.value.length;
      typeText(input, `\n${option.label}`, { start: end, end });
    });
    list.append(button);
  }
  return list;
}
