export { sanitizeScheduledTaskPrompt } from "./clean.ts";
export { looksLikeScheduledTaskIntent } from "./intent.ts";
export { parseScheduleFromText } from "./parse.ts";
