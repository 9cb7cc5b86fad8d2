/** Local time with its offset and weekday: told in UTC, the model would place "tomorrow" on another day. */
export function localTimeOf(now: number): string {
  const date = new Date(now);
  const east = -date.getTimezoneOffset();
  const wallClock = new Date(now + east * 60_000).toISOString().slice(0, 19);
  const offset = new Date(Math.abs(east) * 60_000).toISOString().slice(11, 16);
  return `${wallClock}${east < 0 ? "-" : "+"}${offset}, ${date.toLocaleDateString("en-US", { weekday: "long" })}`;
}
