export { describeSchedule } from "./describe.ts";
export { normalizeScheduleSpec, timeOf, timesOf } from "./normalize.ts";
export { computeNextRunAt, nextRunAfterNow } from "./occurrences.ts";
