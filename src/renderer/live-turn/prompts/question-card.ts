/*
 * Builds the card for a request's questions and sends the answers, from the card itself or
 * together with words written elsewhere. Each question's block changes its draft object in place,
 * and the card stores and sends those same objects. Stored drafts are emptied around sending and
 * put back when the answer is refused or the call fails.
 */
import sign from "lucide-static/icons/message-circle-question-mark.svg?raw";
import type { QuestionRequest, UserQuestion } from "../../../shared/records/index.ts";
import { client, el, t } from "../../base/index.ts";
import { actionButton, actionRow, answerOnPress, promptCard } from "./prompt-card.ts";
import {
  answersAtOnce,
  chooseOption,
  collectQuestionAnswers,
  type QuestionOption,
  questionOptions,
} from "./question-answers.ts";
import {
  getQuestionDrafts,
  keepQuestionDrafts,
  type QuestionDraft,
  type QuestionPlace,
  returnUnsentAnswer,
} from "./question-drafts.ts";

export function questionCard(sessionId: string, turnId: string, request: QuestionRequest): HTMLElement {
  const { requestId, questions, subagent } = request;
  const title = subagent?.sessionId ? "subagent.questionCardTitle" : "turn.question.cardTitle";
  const card = promptCard(sign, t(title));
  card.ariaLabel = [t(title), ...questions.map(({ question }) => question)].join(" ");
  const place = { sessionId, turnId, requestId };
  const drafts = getQuestionDrafts(place, questions.length);
  let isSent = false;
  // Once an answer is under way this stores an empty list, so later events on the card don't bring
  // sent drafts back into storage.
  const keep = () => keepQuestionDrafts(place, isSent ? [] : drafts);
  // Events bubble, so the listeners inside a block have already updated the draft when the card
  // stores it.
  for (const type of ["input", "click"]) card.addEventListener(type, keep);
  const send = () => {
    const { answers, summary } = collectQuestionAnswers(questions, drafts);
    isSent = true;
    const answer = client.respondUserQuestion(sessionId, requestId, answers, summary);
    const takeBack = () => {
      isSent = false;
      // A card still on the page gets its drafts stored again. Without one, only typed text is
      // handed back; chosen labels are not.
      if (card.isConnected) keep();
      else returnUnsentAnswer(sessionId, drafts);
    };
    // Handles both a reply that is not `ok` and a rejected promise. The caller gets the original
    // promise, so it sees the failure too.
    answer.then(({ ok }) => ok || takeBack(), takeBack);
    return answer;
  };
  const isSentAtOnce = answersAtOnce(questions);
  questions.forEach((question, index) => {
    const draft = drafts[index];
    if (!draft) return;
    const options = questionOptions(question);
    const block = options.length > 0 ? choices(question, options, draft) : freeText(question, draft);
    card.append(block);
    if (!isSentAtOnce) return;
    // The click listener from `choices` is already attached, and listeners on one element run in
    // the order they were added. A click therefore sets `draft.chosen` before a click listener
    // added here can send it.
    for (const button of block.querySelectorAll("button")) answerOnPress(button, send);
  });
  if (questions.length > 0 && !isSentAtOnce) {
    card.append(actionRow(actionButton(t("question.submit"), send, { look: "btn-main" })));
  }
  return card;
}

/**
 * Answers in words that were written outside the card. What stands on it goes along, and is a draft again when nobody
 * took it.
 */
export async function answerQuestionInWords(
  place: QuestionPlace,
  questions: readonly UserQuestion[],
  words: string,
): ReturnType<typeof client.respondUserQuestion> {
  const { sessionId, requestId } = place;
  const drafts = getQuestionDrafts(place, questions.length);
  const { answers } = collectQuestionAnswers(questions, drafts, words);
  // Only storage is emptied; the local `drafts` still holds everything for the `finally` block to
  // restore.
  keepQuestionDrafts(place, []);
  let isTaken = false;
  try {
    // The words themselves go out as the summary, while `answers` also carries what was chosen or
    // typed on the card.
    const answer = await client.respondUserQuestion(sessionId, requestId, answers, words);
    isTaken = answer.ok;
    return answer;
  } finally {
    // Runs after a throw as well, since `isTaken` turns true only on an `ok` reply.
    if (!isTaken) keepQuestionDrafts(place, drafts);
  }
}

const labelOf = ({ question }: UserQuestion): string => question || t("question.freeAnswerPrompt");

const heading = (question: UserQuestion): HTMLElement =>
  el("span", "assistant-question-label", { textContent: labelOf(question), dir: "auto" });

export function optionButton({ label, description }: QuestionOption): HTMLButtonElement {
  const button = el("button", "assistant-question-option", { type: "button" });
  button.append(el("span", "", { textContent: label, dir: "auto" }));
  if (description) button.append(el("small", "", { textContent: description, dir: "auto" }));
  return button;
}

function choices(
  question: UserQuestion,
  options: readonly QuestionOption[],
  draft: QuestionDraft,
): HTMLElement {
  const { multiSelect } = question;
  const block = el("div", "assistant-question-block", { role: "group", "aria-label": labelOf(question) });
  const list = el("div", "assistant-question-options");
  const buttons = options.map((option) => {
    const { label } = option;
    const button = optionButton(option);
    button.addEventListener("click", () => {
      // `aria-disabled` does not stop clicks as `disabled` would, so the press has to be ignored
      // here.
      if (button.ariaDisabled === "true") return;
      // Replaces the array but keeps the draft object, which the card's `drafts` also refers to.
      // With "A" chosen, pressing "B" gives ["B"] for a single choice and ["A", "B"] for several.
      draft.chosen = chooseOption(draft.chosen, label, multiSelect);
      paint();
    });
    return { label, button };
  });
  // Repaints every button, because a single choice also releases the one pressed before.
  const paint = () => {
    for (const { label, button } of buttons) button.ariaPressed = String(draft.chosen.includes(label));
  };
  paint();
  list.append(...buttons.map(({ button }) => button));
  block.append(heading(question));
  if (multiSelect) block.append(el("small", "", { textContent: t("question.chooseSeveral") }));
  block.append(list);
  return block;
}

/**
 * The block is a `label` around the textarea, so the heading names the field and a click on it
 * moves the focus there.
 */
function freeText(question: UserQuestion, draft: QuestionDraft): HTMLElement {
  const block = el("label", "assistant-question-block");
  const input = el("textarea", "field assistant-question-input", {
    rows: 2,
    placeholder: t("question.otherPlaceholder"),
  });
  input.value = draft.text;
  input.addEventListener("input", () => {
    draft.text = input.value;
  });
  block.append(heading(question), input);
  return block;
}
