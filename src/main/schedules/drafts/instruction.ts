export const INSTRUCTION = `Convert the user's natural-language scheduled-task request into one strict JSON object.
Answer with JSON only: no markdown, no explanation.
The user may write Chinese, English or Arabic. The title and the prompt keep the language of the task.
Never execute the task. Only draft a schedule.
When the user says not to create, schedule or remind, asks an ordinary question, tells of a habit, wants a text written now (a notice, a study plan, a cron line), or only describes content such as hourly forecasts, hourly charts or plan text, answer {}.
Use local time unless the user explicitly gives a time zone.
Supported schedules:
{"type":"once","at":"ISO 8601 date-time with its offset, such as 2026-12-24T09:00:00+08:00"}
{"type":"daily","hour":0-23,"minute":0-59}
{"type":"daily_times","times":[{"hour":0-23,"minute":0-59}]}
{"type":"weekly","weekday":0-6 (0 = Sunday),"hour":0-23,"minute":0-59}
{"type":"weekdays_times","weekdays":[0-6],"times":[{"hour":0-23,"minute":0-59}]}
{"type":"monthly","dayOfMonth":1-31 (31 = the last day of every month),"hour":0-23,"minute":0-59}
{"type":"interval","every":positive integer,"unit":"minute"|"hour"|"day","start":"the first run, as in "once"; needed when a time of day or a weekday is named"}
{"type":"hourly","every":positive integer,"minute":0-59}
{"type":"daily_window_interval","startHour":0-23,"startMinute":0-59,"endHour":0-23,"endMinute":0-59,"every":positive integer,"unit":"hour","minute":0-59}
Output: {"title":"a short title","prompt":"the task to send when it is due, without schedule words","schedule":{...}}
Ranges such as Monday to Friday at 10 and 11 use "weekdays_times".
Every other Friday at 15:00 is an interval of 14 days whose "start" is the next Friday at 15:00.
An hour without its half of the day is the one that people mean: a reminder "at 3" is 15:00.
Never answer a schedule that runs at other times than the user asked for. When no shape says it exactly (the first Monday of a month, once a quarter or a year, except on holidays, until a date), answer {"unsupported":true}.`;

/** Local time with its offset and weekday: told in UTC, the model would place "tomorrow" on another day. */
export function localTimeOf(now: number): string {
  const date = new Date(now);
  const east = -date.getTimezoneOffset();
  const wallClock = new Date(now + east * 60_000).toISOString().slice(0, 19);
  const offset = new Date(Math.abs(east) * 60_000).toISOString().slice(11, 16);
  return `${wallClock}${east < 0 ? "-" : "+"}${offset}, ${date.toLocaleDateString("en-US", { weekday: "long" })}`;
}
