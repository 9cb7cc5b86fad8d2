const LIVE_SOURCES =
  "When a question depends on current or recent state (latest champion, incumbent, price, version, score), " +
  "check live sources instead of relying on training memory; when you use live sources, end the answer with a " +
  '"来源" section listing the exact URLs copied from the tool results — naming sources without their URLs does ' +
  "not count. Write that heading in the language of the answer.";

const twoDigits = (value: number): string => String(value).padStart(2, "0");

/** Tells the model what day and time it is where the user is, and where to look up what has changed since. */
export const currentDateTimeLine = (now?: Date): string => `${currentDateTime(now)} ${LIVE_SOURCES}`;

export function currentDateTime(now: Date = new Date()): string {
  const date = [String(now.getFullYear()).padStart(4, "0"), now.getMonth() + 1, now.getDate()]
    .map((part) => (typeof part === "number" ? twoDigits(part) : part))
    .join("-");
  const time = `${twoDigits(now.getHours())}:${twoDigits(now.getMinutes())}`;
  return `Current date/time: ${date} ${time} (${zoneOf(now)}).`;
}

function zoneOf(now: Date): string {
  // Counted the other way round: negative east of Greenwich.
  const west = now.getTimezoneOffset();
  const minutes = Math.abs(west) % 60;
  const hours = Math.floor(Math.abs(west) / 60);
  return `UTC${west > 0 ? "-" : "+"}${hours}${minutes ? `:${twoDigits(minutes)}` : ""}`;
}
