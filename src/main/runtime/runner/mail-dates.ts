/* What is wrong with the dates of a mail. Nobody has to judge that: any calendar tells it. */

import path from "node:path";
import { endsBeforeStart, findWrongWeekdays, tellWrongWeekday } from "../../../shared/calendar/index.ts";
import type { MisplacedFile } from "../../../shared/records/index.ts";
import { distinct, firstNames, textOf } from "../../../shared/values/index.ts";
import { readCalendarFile } from "../../documents/index.ts";
import { failureText, log } from "./background.ts";
import { attachedFiles } from "./file-stamps.ts";
import type { PermissionSubject } from "./types.ts";

/** One that repeats a wrong weekday has it in each line. */
const MOST_TOLD = 3;

/** What others have written stands behind these signs. */
const withoutQuoted = (text: string): string => text.replace(/^\s*>.*$/gm, "");

export async function findWrongDates({ input }: PermissionSubject): Promise<MisplacedFile[]> {
  const words = [input.subject, input.text, textOf(input.html).replace(/<[^<>]*>/g, "")];
  const wrongDays = new Map(
    findWrongWeekdays(withoutQuoted(words.map(textOf).join("\n\n"))).map(({ written, day }) => [
      written,
      day,
    ]),
  );
  const reversed = await Promise.all(attachedFiles(input).map(findReversed));
  const titles = firstNames(distinct(reversed.flat()));
  return [
    ...[...wrongDays].slice(0, MOST_TOLD).map(([name, day]) => ({ fault: "weekday" as const, name, day })),
    ...(titles ? [{ fault: "endsEarly" as const, name: titles }] : []),
  ];
}

/** The entries of a calendar file that end before they begin. An answer to an invitation only repeats its times. */
async function findReversed(file: string): Promise<string[]> {
  try {
    const { entries = [] } = (await readCalendarFile(file)) ?? {};
    return entries
      .filter((entry) => !entry.answer && endsBeforeStart(entry))
      .map(({ title }) => title || path.basename(file));
  } catch (error) {
    log.warn("not known whether a mail brings calendar entries: %s", failureText(error));
    return [];
  }
}

/** For the model, which can put them right before the user has to read a card. */
export const tellWrongDates = async (subject: PermissionSubject): Promise<string[]> =>
  (await findWrongDates(subject)).map(({ fault, name, day = "" }) =>
    fault === "weekday"
      ? `The mail says ${tellWrongWeekday({ written: name, day })}. Find out which day is meant.`
      : `In the calendar file, ${JSON.stringify(name)} ends before it begins. What ends at midnight ends at 00:00 of the next day.`,
  );
