import { isDeepStrictEqual } from "node:util";
import {
  describeSchedule,
  describeScheduleToModel,
  localTimeOf,
  withoutCondition,
} from "../../shared/calendar/index.ts";
import type { ListedTask } from "../../shared/channels/index.ts";
import { KEPT_PRIVATE_NAME } from "../../shared/engine-plugins/index.ts";
import type { ScheduledTask, TaskField } from "../../shared/records/index.ts";
import type { TaskChange } from "../store/index.ts";

/** What a card or the user can write of a task. */
export type TaskWords = Partial<Pick<ScheduledTask, TaskField>>;

export const TASK_FIELDS: readonly TaskField[] = ["title", "prompt", "reminds", "schedule"];

export const wordsFrom = (holder: TaskWords, fields: readonly TaskField[]): TaskWords =>
  Object.fromEntries(fields.filter((field) => field in holder).map((field) => [field, holder[field]]));

export const fieldsThatDiffer = (one: TaskWords, other: TaskWords): TaskField[] =>
  TASK_FIELDS.filter((field) => !isDeepStrictEqual(one[field], other[field]));

/** For the model of a conversation. What may tell of something private, only its own hears. */
export function describeTask(task: ListedTask, sessionId: string): string {
  const { title, schedule, nextRunAt, characterName } = task;
  const isPrivate = task.knowsPrivate && task.sessionId !== sessionId;
  return [
    isPrivate ? KEPT_PRIVATE_NAME : title,
    describeScheduleToModel(isPrivate ? withoutCondition(schedule) : schedule),
    ...(nextRunAt ? [`next ${localTimeOf(Date.parse(nextRunAt))}`] : []),
    ...(characterName ? [`by ${characterName}`] : []),
  ].join("; ");
}

/**
 * Of the changes, newest first, those that the agent of a conversation has not made: each with the fields that it has not
 * written itself since.
 */
export function changesByOthers(changes: readonly TaskChange[], sessionId: string): TaskChange[] {
  const ownSince = new Set<string>();
  return changes.flatMap((change) => {
    const fields = TASK_FIELDS.filter((field) => field in change.before && !ownSince.has(field));
    if (change.writtenIn !== sessionId)
      return fields.length > 0 ? { ...change, before: wordsFrom(change.before, fields) } : [];
    for (const field of fields) ownSince.add(field);
    return [];
  });
}

/**
 * The former words from which the given ones were written, where they are nearer to those than to what the task says now.
 * An agent writes a text anew from memory, and does not say which text it remembers. When it gives nothing else that is new,
 * a time is the one that the user wants, and so is a text that stood there before, word for word.
 */
export function wordsWrittenFrom(given: TaskWords, task: TaskWords, former: readonly TaskWords[]): TaskWords {
  const [changed, ...others] = fieldsThatDiffer({ ...task, ...given }, task);
  const wanted = changed && others.length === 0 ? given[changed] : undefined;
  const stoodThere = changed && former.some((words) => words[changed] === wanted);
  if (wanted !== undefined && (typeof wanted !== "string" || stoodThere)) return {};
  const found = TASK_FIELDS.flatMap((field) => {
    if (!(field in given)) return [];
    const toTask = distance(given[field], task[field]);
    const source = former.find((words) => field in words && distance(given[field], words[field]) < toTask);
    return source ? [[field, source[field]]] : [];
  });
  return Object.fromEntries(found);
}

/** Stops and blanks are the same in any two sentences. */
const SAYS_SOMETHING = /[\p{L}\p{N}\p{S}]/u;
const segmenter = new Intl.Segmenter(undefined, { granularity: "word" });

function wordsOf(value: TaskWords[TaskField]): string[] {
  // A time of day is one word: ten o'clock has nothing of nine.
  if (typeof value !== "string")
    return typeof value === "object" ? describeSchedule(value).split(" ") : [`${value}`];
  return Array.from(segmenter.segment(value), ({ segment }) => segment).filter((word) =>
    SAYS_SOMETHING.test(word),
  );
}

/** How many words, and pairs of neighbouring ones, only one of the two has. Other sentences often share single words. */
function distance(one: TaskWords[TaskField], other: TaskWords[TaskField]): number {
  const surplus = new Map<string, number>();
  const count = (value: TaskWords[TaskField], step: number) => {
    const words = wordsOf(value);
    const pairs = words.slice(1).map((word, index) => `${words[index]} ${word}`);
    for (const part of [...words, ...pairs]) surplus.set(part, (surplus.get(part) ?? 0) + step);
  };
  count(one, 1);
  count(other, -1);
  return [...surplus.values()].reduce((sum, left) => sum + Math.abs(left), 0);
}
