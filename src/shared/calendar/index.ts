export { tellChineseDays } from "./chinese-days.ts";
export { describeSchedule, describeScheduleToModel, withoutCondition } from "./describe.ts";
export {
  type Calendar,
  type CalendarEntry,
  calendarLines,
  endsBeforeStart,
  readCalendar,
  tellEntry,
  withLocalTimes,
} from "./entries.ts";
export { localDay, localTimeOf, mailTime, wallClockOf } from "./local-time.ts";
export { normalizeScheduleSpec, timeOf, timesOf } from "./normalize.ts";
export {
  computeNextRunAt,
  dueSince,
  hasPassed,
  isOver,
  missedSince,
  nearNextRun,
  nextRunAfterNow,
  nextRunOfChanged,
  replannedRunAt,
  runAtAfterSetBack,
} from "./occurrences.ts";
export { SCHEDULE_SHAPES } from "./shapes.ts";
export { textsOfEntries, withTextsInOrder } from "./texts.ts";
export { findWrongWeekdays, tellWrongWeekday } from "./weekdays.ts";
