/* What people read of a calendar entry or a contact (iCalendar, vCard). All else is for programs. */
import { withOrderSigns } from "../text-direction/index.ts";

/** With its parameters, and the lines in which it goes on. One in another encoding than the file's stays as it is. */
const TEXT_LINE =
  /^((?:SUMMARY|LOCATION|DESCRIPTION|COMMENT|NOTE|TITLE)(?:;(?!ENCODING)[\w-]+=(?:"[^"\r\n]*"|[^":;\r\n])*)*:)(.*(?:\r?\n[ \t].*)*)/gim;
/** In bytes, without its end. */
const LONGEST_LINE = 75;

const unfolded = (value: string): string => value.replace(/\r?\n[ \t]/g, "");
const readText = (value: string): string =>
  unfolded(value).replace(/\\(.)/g, (_, sign) => (/n/i.test(sign) ? "\n" : sign));
const writeText = (text: string): string => text.replace(/[\\;,]/g, "\\$&").replaceAll("\n", "\\n");

function folded(line: string): string {
  const encoder = new TextEncoder();
  let room = LONGEST_LINE;
  return Array.from(line, (sign) => {
    const { length } = encoder.encode(sign);
    room -= length;
    if (room >= 0) return sign;
    // The blank with which the next line begins counts too.
    room = LONGEST_LINE - 1 - length;
    return `\r\n ${sign}`;
  }).join("");
}

export const textsOfEntries = (file: string): string[] =>
  Array.from(file.matchAll(TEXT_LINE), ([, , value = ""]) => readText(value));

/** The same file, with the signs that keep numbers in order within Arabic texts: calendars know no other way. */
export const withTextsInOrder = (file: string): string =>
  file.replace(TEXT_LINE, (line, name: string, value: string) => {
    const text = readText(value);
    const inOrder = withOrderSigns(text);
    return inOrder === text ? line : folded(unfolded(name) + writeText(inOrder));
  });
