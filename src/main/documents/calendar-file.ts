import { readFile, stat } from "node:fs/promises";
import { type Calendar, readCalendar } from "../../shared/calendar/index.ts";
import { decodeText } from "../../shared/charsets/index.ts";

/** Whoever attaches a film does not wait until it is read. */
const MAX_BYTES = 1024 * 1024;

/** By what the file holds, whatever its name says. Null for another one. */
export async function readCalendarFile(filePath: string): Promise<Calendar | null> {
  const { size } = await stat(filePath);
  return size <= MAX_BYTES ? readCalendar(decodeText(await readFile(filePath))) : null;
}
