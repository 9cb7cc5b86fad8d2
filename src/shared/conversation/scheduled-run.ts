/** What a scheduled run is asked to do. */
export interface ScheduledRequest {
  readonly title: string;
  readonly prompt: string;
  /** Local time. Absent for a run that was begun by hand. */
  readonly dueAt?: string;
}

const OPENING = [
  "[Scheduled Task Execution]",
  "This is a scheduled run triggered by Tovix Workbench. This is NOT a request to create or modify any scheduled task.",
  "Task: ",
].join("\n");
const DUE = "\nDue: ";
/** One late run stands for all that were missed, so the day that it was meant for may be any of those. */
const WHEN_LATE =
  " (when it is more than five minutes later by now, begin your answer with when it was due, and take a condition on today for met when a day since then meets it)";
const BEFORE_PROMPT = "\n\nTask content:\n";
const CLOSING =
  '\n\nExecution boundary: Only complete the "Task content" above. Do NOT create, modify, delete, or write any scheduled task configuration.';

/** The message of a run. It says so much because the model would else set about scheduling the task again. */
export const buildTaskPrompt = ({ title, prompt, dueAt }: ScheduledRequest): string =>
  OPENING + title + (dueAt ? DUE + dueAt + WHEN_LATE : "") + BEFORE_PROMPT + prompt + CLOSING;

/** The user's own words in the message of a run. Null for any other message. */
export function readTaskPrompt(text: string): ScheduledRequest | null {
  if (!text.startsWith(OPENING) || !text.endsWith(CLOSING)) return null;
  const [head = "", ...rest] = text.slice(OPENING.length, -CLOSING.length).split(BEFORE_PROMPT);
  if (rest.length === 0) return null;
  const [title = "", due = ""] = head.split(DUE);
  const [dueAt] = due.split(" (");
  return { title, prompt: rest.join(BEFORE_PROMPT), ...(dueAt && { dueAt }) };
}

/** What a message asks for. What is written around the instruction of a scheduled run says nothing of that. */
export const requestIn = (text: string): string => readTaskPrompt(text)?.prompt ?? text;

/** For the model that writes a task's prompt. */
export const ASK_FOR_SILENCE =
  'When the user wants to hear of the outcome only in some case, the prompt ends by asking for a single dash ("–") as the whole answer otherwise: such an answer disturbs nobody.';

/** Whether a run says in this way that it has nothing to tell. */
export const isSilentAnswer = (answer: string): boolean => /^[-–—]$/.test(answer.trim());

/** What the model gets in place of an answer to its question, in a turn that nobody watches. */
export const NOBODY_ANSWERS_NOW =
  "Nobody can answer now. Choose what is safest and most sensible, and say in your answer what you assumed.";
