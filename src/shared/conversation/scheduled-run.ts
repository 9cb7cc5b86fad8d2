/** What a scheduled run is asked to do. */
export interface ScheduledRequest {
  readonly title: string;
  readonly prompt: string;
  /** The user is only told of it, and does it themselves. */
  readonly reminds?: boolean;
  /** Local time. Absent for a run that was begun by hand. */
  readonly dueAt?: string;
  /** As `dueAt`: what was due after that, and has no run of its own. */
  readonly missed?: readonly string[];
  /** The case in which a run that came due has something to tell. */
  readonly onlyIf?: string;
}

const HEAD = [
  "[Scheduled Task Execution]",
  "This is a scheduled run triggered by Tovix Workbench. This is NOT a request to create or modify any scheduled task.",
  "",
].join("\n");
/** Around the user's own words. It says so much because the model would else set about scheduling the task again. */
const WORK = {
  opening: `${HEAD}Task: `,
  beforePrompt: "\n\nTask content:\n",
  closing:
    '\n\nExecution boundary: Only complete the "Task content" above. It is scheduled already: do NOT schedule it again, and change or remove no scheduled task. Only where that content itself asks for reminders or further tasks, put up their cards.',
};
/** As messages of earlier versions have it. */
const FORMER_WORK: typeof WORK = {
  ...WORK,
  closing:
    '\n\nExecution boundary: Only complete the "Task content" above. Do NOT create, modify, delete, or write any scheduled task configuration.',
};
/** A reminder is worded like a task, as "Send off the application", and the model would else set about that. */
const REMINDER = {
  opening: `${HEAD}Reminder: `,
  beforePrompt: "\n\nRemind the user of this:\n",
  closing:
    "\n\nExecution boundary: Only remind the user, in a sentence or two with all that they need for it. The deed itself is theirs: do no part of it. Where the text names a condition, follow it. Do NOT create, modify, delete, or write any scheduled task configuration.",
};
const DUE = "\nDue: ";
/** One late run stands for all that were missed, so the day that it was meant for may be any of those. */
const WHEN_LATE =
  " (when it is more than five minutes later by now, begin your answer with when it was due, and take a condition on today for met when a day since then meets it)";
const MISSED = "\nDue again since: ";
const BETWEEN_MISSED = "; ";
const FOR_ALL =
  " (this run stands for these times as well: what is different for each, as a report on each month, is due for each of them; say in your answer which of them were missed)";

const ONLY_IF = "\nOnly if: ";
/** Such an answer disturbs nobody. */
const OTHERWISE =
  "\nFind out first whether this is so. If it is not, do nothing that this case alone asks for, and answer with a single dash (–) and no other word.";
/** The conversation has what was told. A medicine is due again each day, and a bill until it is paid. */
const NEWS_COUNTS_ONCE =
  " News, such as a mail that has come or a price that has changed, counts once: what you have told the user already does not count again.";

/** The message of a run. */
export function buildTaskPrompt({ title, prompt, reminds, dueAt, missed, onlyIf }: ScheduledRequest): string {
  const { opening, beforePrompt, closing } = reminds ? REMINDER : WORK;
  const others = missed?.length ? MISSED + missed.join(BETWEEN_MISSED) + FOR_ALL : "";
  const condition = onlyIf ? ONLY_IF + onlyIf + OTHERWISE + NEWS_COUNTS_ONCE : "";
  const due = dueAt ? DUE + dueAt + WHEN_LATE + others + condition : "";
  return opening + title + due + beforePrompt + prompt + closing;
}

/** The user's own words in the message of a run. Null for any other message. */
export function readTaskPrompt(text: string): ScheduledRequest | null {
  const frame = [WORK, REMINDER, FORMER_WORK].find(
    ({ opening, closing }) => text.startsWith(opening) && text.endsWith(closing),
  );
  if (!frame) return null;
  const { opening, beforePrompt, closing } = frame;
  const [head = "", ...rest] = text.slice(opening.length, -closing.length).split(beforePrompt);
  if (rest.length === 0) return null;
  const [title = "", due = ""] = head.split(DUE);
  const [dueAt] = due.split(" (");
  const [, others = ""] = due.split(MISSED);
  const [missed = ""] = others.split(FOR_ALL);
  const [, condition = ""] = due.split(ONLY_IF);
  const [onlyIf] = condition.split(OTHERWISE);
  return {
    title,
    prompt: rest.join(beforePrompt),
    ...(frame === REMINDER && { reminds: true }),
    ...(dueAt && { dueAt }),
    ...(missed && { missed: missed.split(BETWEEN_MISSED) }),
    ...(onlyIf && { onlyIf }),
  };
}

/** What a message asks for. What is written around the instruction of a scheduled run says nothing of that. */
export const requestIn = (text: string): string => readTaskPrompt(text)?.prompt ?? text;

/** Whether a task's text tells more than its title: a full stop or a capital does not. */
export const saysMore = ({ title, prompt }: Pick<ScheduledRequest, "title" | "prompt">): boolean =>
  withoutEnd(prompt) !== withoutEnd(title);

const withoutEnd = (text: string): string => text.replace(/[\s\p{P}]+$/u, "").toLowerCase();

/** What a message gives the assistant to work on. A reminder is the user's own work, however it is worded. */
export const workIn = (text: string): string => (readTaskPrompt(text)?.reminds ? "" : requestIn(text));

/** For the model that writes a task's prompt. */
export const ASK_FOR_SILENCE =
  'When the user wants to hear of it only in some case, as when a price has changed, that case stands as "onlyIf" in the schedule, whatever its type: in the user\'s words, since their card shows it, and not in the prompt.';

/** In these words a run says that it has nothing to tell. */
export const SILENT_ANSWERS: readonly string[] = ["-", "–", "—"];

export const isSilentAnswer = (answer: string): boolean => SILENT_ANSWERS.includes(answer.trim());

/** What the model gets in place of an answer to its question, in a turn that nobody watches. */
export const NOBODY_ANSWERS_NOW =
  "Nobody can answer now. Choose what is safest and most sensible, and say in your answer what you assumed.";
