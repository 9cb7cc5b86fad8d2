import { isDeepStrictEqual } from "node:util";
import {
  describeSchedule,
  hasPassed,
  localTimeOf,
  nextRunOfChanged,
  normalizeScheduleSpec,
  tellChineseDays,
} from "../../../shared/calendar/index.ts";
import type {
  ScheduledTaskDraft,
  ScheduledTaskRun,
  ScheduleSpec,
  TaskField,
} from "../../../shared/records/index.ts";
import { fieldsOf, type LooseRecord, parseJsonObject, textOf } from "../../../shared/values/index.ts";
import type { ModelAnswer, ModelQuestion } from "../../models/index.ts";
import { parseScheduleFromText, sanitizeScheduledTaskPrompt } from "../grammar/index.ts";
import { DEFAULT_PERMISSION_MODE, promptOf, titleOf } from "../texts.ts";
import { describeChanged, INSTRUCTION } from "./instruction.ts";

/** For models that think first. */
const MODEL_TIMEOUT_MS = 30_000;

export interface DraftRequest {
  readonly text: string;
  readonly sessionId: string;
  readonly projectId: string;
  /** That the text changes. What the text does not name of it stays. */
  readonly task?:
    | (Pick<ScheduledTaskDraft, TaskField> & { readonly lastRun?: ScheduledTaskRun | null })
    | undefined;
  /** Gives the question to the model up. */
  readonly signal?: AbortSignal;
}

export type DraftResult =
  | { readonly ok: true; readonly draft: ScheduledTaskDraft; readonly source: "model" | "local_fallback" }
  | { readonly ok: false; readonly error: string };

export interface DraftServices {
  now(): number;
  askModel(sessionId: string, question: ModelQuestion): Promise<ModelAnswer>;
}

/** The model could not be asked, or gave no JSON. */
const NO_ANSWER = "AI_DRAFT_FAILED";
const INVALID_SCHEDULE = "AI_DRAFT_INVALID_SCHEDULE";

/** Lets the model say whether the text asks for a schedule, and which. Stores nothing. */
export async function draftByModel(services: DraftServices, given: DraftRequest): Promise<DraftResult> {
  const request = { ...given, text: promptOf(given.text) };
  if (!request.text) return { ok: false, error: "EMPTY" };
  const now = services.now();
  const changed = request.task ? [describeChanged(request.task)] : [];
  const answer = await services.askModel(request.sessionId, {
    system: INSTRUCTION,
    user: [
      `Now: ${localTimeOf(now)}`,
      tellChineseDays(request.text, new Date(now)),
      ...changed,
      `User request: ${request.text}`,
    ]
      .filter(Boolean)
      .join("\n"),
    timeoutMs: MODEL_TIMEOUT_MS,
    signal: request.signal,
  });
  const proposed = answer.ok && answer.texts.map(parseJsonObject).find(Boolean);
  return proposed ? normalizeModelDraft(proposed, request, services.now()) : { ok: false, error: NO_ANSWER };
}

/**
 * For a text that was written to be scheduled. The grammar serves when the model could not be asked, or gave a schedule
 * that is none.
 */
export async function parseDraftSmart(services: DraftServices, given: DraftRequest): Promise<DraftResult> {
  const drafted = await draftByModel(services, given);
  if (drafted.ok || (drafted.error !== NO_ANSWER && drafted.error !== INVALID_SCHEDULE)) return drafted;
  const read = parseDraft({ ...given, text: promptOf(given.text) }, services.now());
  return read.ok ? read : drafted;
}

function parseDraft(request: DraftRequest, now: number): DraftResult {
  const parsed = parseScheduleFromText(request.text, now);
  if (!parsed.ok) return parsed;
  // The grammar reads no season, which stands among the words for the time.
  const standing = request.task?.schedule;
  const { weeks, firstDay, lastDay, except, instead, daysBefore } = standing ?? {};
  // It reads no days of the Chinese calendar either, to which such months belong.
  const months = standing?.type === "monthly" && standing.calendar ? undefined : standing?.months;
  // "The first Friday of a month" leaves nothing of its week to "every day".
  const hasWeekday = parsed.schedule.type === "weekly" || parsed.schedule.type === "weekdays_times";
  const days = { months, firstDay, lastDay, except, instead, daysBefore, ...(hasWeekday && { weeks }) };
  const schedule = scheduleIn({ ...days, ...parsed.schedule }, standing) ?? parsed.schedule;
  const prompt = sanitizeScheduledTaskPrompt(request.text);
  return { ok: true, source: "local_fallback", draft: draftOf(request, schedule, { prompt }, now) };
}

function normalizeModelDraft(proposed: LooseRecord, request: DraftRequest, now: number): DraftResult {
  if (proposed.needsUser) return { ok: false, error: "SCHEDULE_NEEDS_USER" };
  if (proposed.incomplete) return { ok: false, error: "SCHEDULE_INCOMPLETE" };
  if (!proposed.schedule)
    return { ok: false, error: proposed.unsupported ? "SCHEDULE_UNSUPPORTED" : "SCHEDULE_NOT_FOUND" };
  const schedule = scheduleIn(proposed.schedule, request.task?.schedule);
  if (!schedule) return { ok: false, error: INVALID_SCHEDULE };
  const prompt = promptOf(textOf(proposed.prompt)) || promptOf(textOf(proposed.task)) || request.text;
  const reminds = typeof proposed.reminds === "boolean" ? proposed.reminds : request.task?.reminds === true;
  const words = { title: textOf(proposed.title), prompt, reminds };
  const draft = draftOf(request, schedule, words, now);
  const isOver = hasPassed(schedule, now) || !draft.nextRunAt;
  // Where a run of the task still waits, its time may stay.
  if (isOver && !isDeepStrictEqual(schedule, request.task?.schedule))
    return { ok: false, error: "AI_DRAFT_INVALID_NEXT_RUN" };
  return { ok: true, source: "model", draft };
}

/** A new time leaves the condition: it is a wish of its own, which only an empty one takes back. */
export function scheduleIn(given: unknown, standing: ScheduleSpec | undefined): ScheduleSpec | null {
  const wanted = fieldsOf(given);
  return normalizeScheduleSpec({ ...wanted, onlyIf: wanted.onlyIf ?? standing?.onlyIf });
}

export function draftOf(
  { sessionId, projectId, task }: Pick<DraftRequest, "sessionId" | "projectId" | "task">,
  schedule: ScheduleSpec,
  { title, prompt, reminds }: Partial<ScheduledTaskDraft> & Pick<ScheduledTaskDraft, "prompt">,
  now: number,
): ScheduledTaskDraft {
  const due = {
    schedule,
    scheduleText: describeSchedule(schedule),
    nextRunAt: nextRunOfChanged(schedule, task ?? { schedule }, now),
  };
  return {
    title: titleOf(title, prompt),
    prompt,
    ...(reminds !== undefined && { reminds }),
    ...due,
    permissionMode: DEFAULT_PERMISSION_MODE,
    sessionId,
    projectId,
  };
}
