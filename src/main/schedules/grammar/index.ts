export { sanitizeScheduledTaskPrompt } from "./clean.ts";
export { looksLikeScheduledTaskIntent, onlySpeaksOfSchedule } from "./intent.ts";
export { parseScheduleFromText } from "./parse.ts";
