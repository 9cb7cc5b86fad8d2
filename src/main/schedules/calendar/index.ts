export { describeSchedule } from "./describe.ts";
export { normalizeScheduleSpec, timeOf, timesOf } from "./normalize.ts";
export { computeNextRunAt, hasPassed, nextRunAfterNow, replannedRunAt } from "./occurrences.ts";
export { currentTimeZone } from "./time-zone.ts";
