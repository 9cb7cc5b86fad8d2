export type TimeOfDay = { hour: number; minute: number };

/**
 * When a task is due. The user hears of it only in the case that `onlyIf` names in their words, as "it has not rained", which
 * each run finds out.
 */
export type ScheduleSpec = Rhythm & CalendarDays & { onlyIf?: string };

/** Both days count. "2027-03-13" comes once, "03-13" each year. */
export type DaySpan = { firstDay: string; lastDay: string };

/** The days on which a rhythm counts. On others it does not run, and no model is asked. */
export type CalendarDays = Partial<DaySpan> & {
  /** 1 to 12. With one of them, "monthly" is a date of each year. */
  months?: number[];
  /** Of the same weekdays of a month, the first to the fourth; 5 is the last. */
  weeks?: number[];
  /** Days off: weekdays, and days of the calendar. */
  except?: (number | DaySpan)[];
  /**
   * What a day off does to a rhythm of single days, whose run would else be left out. It comes on the nearest other day
   * before or after. "uncounted" counts only the other days, up to a `dayOfMonth`, or back from it where `daysBefore` is given.
   */
  instead?: "before" | "after" | "uncounted";
  /** So many days earlier than the rest says. */
  daysBefore?: number;
};

/** In the machine's local time. Weekday 0 is Sunday. */
export type Rhythm =
  | { type: "once"; at: string }
  | ({ type: "daily" } & TimeOfDay)
  | { type: "daily_times"; times: TimeOfDay[] }
  | ({ type: "weekly"; weekday: number } & TimeOfDay)
  | { type: "weekdays_times"; weekdays: number[]; times: TimeOfDay[] }
  /**
   * A day that the month lacks is its last. Several are a list. By the Chinese calendar, `months` are those of that one too, and
   * name no leap month.
   */
  | ({ type: "monthly"; dayOfMonth: number | number[]; calendar?: "chinese" } & TimeOfDay)
  /**
   * Elapsed time since the last run, whatever the clock shows; with a `start`, the ISO time of the first run, counted
   * from there. Days then keep its time of day, as for every other Friday at three, and it has no offset.
   */
  | { type: "interval"; every: number; unit: "minute" | "hour" | "day"; start?: string }
  | { type: "hourly"; every: number; minute: number }
  | {
      type: "daily_window_interval";
      startHour: number;
      startMinute: number;
      endHour: number;
      endMinute: number;
      every: number;
      unit: "hour";
      minute: number;
    };

/** All times of tasks and runs are ISO 8601 in UTC with milliseconds, so they compare as text. */
export type ScheduledTask = {
  id: string;
  ownerPrincipal: string;
  projectId: string;
  /** The conversation in which the task was made, and in which it runs. */
  sessionId: string;
  /** The character that answered when the task was made, and does it. Empty for whoever the conversation has by then. */
  characterId: string;
  title: string;
  prompt: string;
  /** When it is due, the user is only told of it, and does it themselves. Tasks of earlier versions do not say so. */
  reminds: boolean;
  /**
   * Its words may tell of private files: they come from a conversation that had read some, or its model says so, or hasn't said yet. Other
   * conversations aren't told them.
   */
  knowsPrivate: boolean;
  /** Its model hasn't said yet. */
  isUnjudged?: boolean;
  schedule: ScheduleSpec;
  scheduleText: string;
  enabled: boolean;
  /** For display: what is due is decided by `enabled`, `nextRunAt` and the task's runs. */
  status: "scheduled" | "paused" | "queued" | "running";
  lastRunAt: string | null;
  /** The next occurrence to claim. Null while paused, and once no further one comes. */
  nextRunAt: string | null;
  /** That of the computer when `nextRunAt` was planned. */
  timeZone: string;
  createdAt: string;
  updatedAt: string;
};

/** The last two are runs whose turn the engine may have had ("dispatch_unknown") or had ("promoted"), without an end. */
export const ACTIVE_RUN_STATUSES = ["queued", "running", "dispatch_unknown", "promoted"] as const;

export type FinishedRunStatus = "succeeded" | "failed" | "interrupted" | "stalled";

/** One claimed occurrence of a task. */
export type ScheduledTaskRun = {
  id: string;
  taskId: string;
  ownerPrincipal: string;
  projectId: string;
  sessionId: string;
  /** The occurrence; for a run by hand a text that is no time. */
  scheduledFor: string;
  status: (typeof ACTIVE_RUN_STATUSES)[number] | FinishedRunStatus;
  leaseOwner: string | null;
  leaseExpiresAt: string | null;
  queuedAt: string | null;
  startedAt: string | null;
  finishedAt: string | null;
  turnId: string | null;
  queueItemId: string | null;
  error: string | null;
  manual: boolean;
  dispatchAttemptId: string | null;
  /** These two are milliseconds since the epoch, as the ledger has them. */
  dispatchStartedAt: number | null;
  engineAcceptedAt: number | null;
};

/** What a workspace pack carries of a task. */
export type TaskTemplate = Pick<
  ScheduledTask,
  "title" | "prompt" | "reminds" | "schedule" | "scheduleText"
> & {
  permissionMode: "inherit";
};

/** `index` is the template's place in its list, or -1 when the whole list was refused. */
export type SkippedTemplate = { index: number; reason: string };
