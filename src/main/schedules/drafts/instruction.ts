/*
 * Supplies the two texts from which a model turns a request into a schedule. The constant goes
 * along as the system text of every question that draftByModel asks; the function adds a paragraph
 * to the user text, just before the request, and only when a task is being changed. The model's
 * answer comes back through normalizeModelDraft, so the wording here and the keys read there have
 * to change together.
 */
import { SCHEDULE_SHAPES } from "../../../shared/calendar/index.ts";
import { ASK_FOR_SILENCE } from "../../../shared/conversation/index.ts";
import type { ScheduledTaskDraft, TaskField } from "../../../shared/records/index.ts";

/**
 * The flags are read in a fixed order: needsUser, then incomplete, and "unsupported" only when the
 * answer holds no schedule. An object with none of these ends as SCHEDULE_NOT_FOUND, an error for
 * which parseDraftSmart does not turn to the grammar, so a plain question is not scheduled after
 * all. A schedule outside the listed shapes that fails normalization gives
 * AI_DRAFT_INVALID_SCHEDULE instead, and there the grammar does get its try.
 */
export const INSTRUCTION = `Convert the user's natural-language scheduled-task request into one strict JSON object.
Answer with JSON only: no markdown, no explanation.
The user may write Chinese, English or Arabic. The title and the prompt keep the language of the task.
Never execute the task. Only draft a schedule.
When the user says not to create, schedule or remind, asks an ordinary question, tells of a habit, wants a text written now (a notice, a study plan, a cron line), or only describes content such as hourly forecasts, hourly charts or plan text, answer {}.
Use local time unless the user explicitly gives a time zone.
Supported schedules:
${SCHEDULE_SHAPES}
Output: {"title":"a short title","prompt":"the task to send when it is due, without other schedule words","reminds":false,"schedule":{...}}
"reminds" is true when the user is only to be reminded of what they do themselves, as of a call or a deadline; the prompt then says of what. It is false when anything has to be looked up, written or done for them.
${ASK_FOR_SILENCE}
When neither a shape nor such a condition says exactly what was asked for, when it is more than one task, or when something is to be done at once as well, answer {"unsupported":true}.
You see this one request without the conversation before it, and that will have moved on when the task is due. When somebody who reads only the prompt could not tell what to do or to make, since it rests on something that was said, made or shown earlier, answer {"incomplete":true}. Never guess what is meant.
Nobody is there to confirm anything while a task runs. When the task itself is to send a mail or a message to somebody else, to pay, to book or to publish, answer {"needsUser":true}; likewise when it is to write or copy something to a place outside the user's workspace folder, such as their home folder or another disk, which they have to allow first. To remind the user of such a thing is a task like any other.`;

/** The user sees the schedule in words, in a field whose words the request begins with. */
export const describeChanged = ({
  title,
  prompt,
  reminds,
  schedule,
}: Pick<ScheduledTaskDraft, TaskField>): string =>
  `The request changes this scheduled task: ${JSON.stringify({ title, prompt, reminds, schedule })}
All that it does not name stays. "7:00" alone changes the time of day, and neither the days nor the condition; without any time, the schedule stays. Answer with the whole schedule that holds from now on. The former "onlyIf" stays unless you give another: where the request repeats the schedule without its condition, the user has removed that, so give an empty one. The title stays as long as it fits.`;
