export { sanitizeScheduledTaskPrompt } from "./clean.ts";
export { isPlainQuestion, looksLikeScheduledTaskIntent } from "./intent.ts";
export { parseScheduleFromText } from "./parse.ts";
