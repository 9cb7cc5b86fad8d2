/* What a tool's result says in place of its middle, where that was left out. */

const MARK = "[tovix: large tool output externalized]";
const WHOLE = /^\[tovix: large tool output externalized\]: this tool output was \d+ chars;.*$/m;

export const isCut = (text: string): boolean => text.includes(MARK);

/** `lines` are the first and the last that are left out. Without a `file`, nobody has kept them. */
export function cutNotice(chars: number, file: string, [first, last]: readonly [number, number]): string {
  const notice = `${MARK}: this tool output was ${chars} chars; the middle was omitted to keep the model context small.`;
  return file
    ? `${notice} Full output saved to ${file} — read that file if you need the omitted part. Lines ${first} to ${last} are omitted: you have not seen them, and what seems to be missing may stand there. Go on with the read tool at offset ${first}, or search the file with grep.`
    : notice;
}

/** For whoever looks for something in what the tool itself has answered. */
export const withoutCutNotice = (text: string): string => text.replace(WHOLE, "");
