/* A list that comes in pages looks whole to those who see one page only, so the next one is looked at too. */
import { fieldsOf, isPlainRecord } from "../../../../shared/values/index.ts";
import type { PlanOperation } from "../plan/operation.ts";

/** The lines of a page's tables, and the items of all lists in JSON. */
function entriesIn(body: unknown): string[] {
  if (typeof body === "string") return body.split("\n").filter((line) => line.includes(" | "));
  if (Array.isArray(body)) return body.map((item) => JSON.stringify(item));
  return isPlainRecord(body) ? Object.values(body).flatMap(entriesIn) : [];
}

/** The line "page 2 of 5" is no entry: it stands on each page once, with other numbers. */
function hasFurtherEntries(here: unknown, next: unknown): boolean {
  const [known, withoutNumbers] = [entriesIn(here), (entry: string) => entry.replace(/\d+/g, "")];
  const alike = (entry: string) => known.filter((one) => withoutNumbers(one) === withoutNumbers(entry));
  return entriesIn(next).some((entry) => !known.includes(entry) && alike(entry).length !== 1);
}

/**
 * What the caller has to know of a list that has more pages than this one, else undefined. `read` answers what the
 * system says to the request with another body, and undefined after a failure.
 */
export async function noteOfFurtherPages(
  { turnedBy, body }: PlanOperation,
  told: unknown,
  read: (body: object) => Promise<unknown>,
): Promise<string | undefined> {
  const members = fieldsOf(body);
  const next = turnedBy ? Number(members[turnedBy.name]) + turnedBy.step : Number.NaN;
  if (!turnedBy || Number.isNaN(next) || entriesIn(told).length === 0) return undefined;
  const further = await read({ ...members, [turnedBy.name]: next });
  return hasFurtherEntries(told, further)
    ? `This is only one page of the list, which goes on. Ask for ${turnedBy.name} ${next} next, and so on, before you count, add up or say that something is not there.`
    : undefined;
}
