import "./styles/prompts.css";
import "./texts/index.ts";

export { renderTurnPromptsSlot } from "./prompts-slot.ts";
export { answerQuestionInWords } from "./question-card.ts";
export { onUnsentAnswer } from "./question-drafts.ts";
