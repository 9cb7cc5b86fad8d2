/** What a scheduled run is asked to do. */
export interface ScheduledRequest {
  readonly title: string;
  readonly prompt: string;
}

const OPENING = [
  "[Scheduled Task Execution]",
  "This is a scheduled run triggered by Tovix Workbench. This is NOT a request to create or modify any scheduled task.",
  "Task: ",
].join("\n");
const BEFORE_PROMPT = "\n\nTask content:\n";
const CLOSING =
  '\n\nExecution boundary: Only complete the "Task content" above. Do NOT create, modify, delete, or write any scheduled task configuration.';

/** The message of a run. It says so much because the model would else set about scheduling the task again. */
export const buildTaskPrompt = ({ title, prompt }: ScheduledRequest): string =>
  OPENING + title + BEFORE_PROMPT + prompt + CLOSING;

/** The user's own words in the message of a run. Null for any other message. */
export function readTaskPrompt(text: string): ScheduledRequest | null {
  if (!text.startsWith(OPENING) || !text.endsWith(CLOSING)) return null;
  const [title = "", ...rest] = text.slice(OPENING.length, -CLOSING.length).split(BEFORE_PROMPT);
  return rest.length > 0 ? { title, prompt: rest.join(BEFORE_PROMPT) } : null;
}
