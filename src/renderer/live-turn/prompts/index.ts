import "./styles/prompts.css";
import "./texts/index.ts";

export { renderTurnPromptsSlot } from "./prompts-slot.ts";
export { type QuestionOption, questionOptions } from "./question-answers.ts";
export { answerQuestionInWords, optionButton } from "./question-card.ts";
export { onUnsentAnswer } from "./question-drafts.ts";
