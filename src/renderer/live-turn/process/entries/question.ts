import type { ToolEntry } from "../../../../shared/records/index.ts";
import { $, el, t, typeInstead, typeText } from "../../../base/index.ts";
import { optionButton, type QuestionOption, questionOptions } from "../../prompts/index.ts";
import { exchangesOf } from "./exchanges.ts";

/** What the agent asked and what the person answered, which is as much part of the conversation as any message. */
export function renderQuestionEntry(entry: ToolEntry): HTMLElement | null {
  // While it waits, a card asks.
  if (entry.status === "running") return null;
  const block = el("div", "assistant-question-entry");
  const exchanges = exchangesOf(entry);
  for (const { question, answer, ...asked } of exchanges) {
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
      block.lastElementChild?.before(offer(options, exchanges.length === 1));
  }
  return block.childElementCount > 0 ? block : null;
}

/** The card is gone with its turn, but the model still knows its question: what is chosen now becomes the next message. */
function offer(options: readonly QuestionOption[], isOnly: boolean): HTMLElement {
  const list = el("div", "assistant-question-options");
  for (const option of options) {
    const button = optionButton(option);
    button.addEventListener("click", () => {
      const input = $("promptInput");
      if (!(input instanceof HTMLTextAreaElement)) return;
      if (isOnly || !input.value) return typeInstead(input, option.label);
      const end = input.value.length;
      typeText(input, `\n${option.label}`, { start: end, end });
    });
    list.append(button);
  }
  return list;
}
