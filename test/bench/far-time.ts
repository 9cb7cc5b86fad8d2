/** Half a day away by the local clock: what is scheduled for then does not run during a test. */
export function farTime(): { readonly hour: number; readonly text: string } {
  const hour = (new Date().getHours() + 12) % 24;
  return { hour, text: `${String(hour).padStart(2, "0")}:00` };
}
