import { fieldsOf, parseJson, recordsOf, textOf } from "../../../shared/values/index.ts";

const QUOTED = '"(?:[^"\\\\\\n]|\\\\.)*"';
const FLAT = `(?:${QUOTED}|[^{}"])*`;
/** An object with at most one level of objects inside, whatever its texts hold. The reasoning before it has braces of its own. */
const SHALLOW_OBJECT = new RegExp(`\\{${FLAT}(?:\\{${FLAT}\\}${FLAT})*\\}`, "g");

/** The note sets its own. */
const QUOTED_WHOLE = /^["“”„«「『](.*)["“”»」』]$/s;

/** What the judge says of an answer. */
export interface Verdict {
  /** Words of the answer. */
  readonly wrong: readonly string[];
  /** The sources bear out all that the answer says of its subject. Of the rest nobody knows whether it is right. */
  readonly isCovered: boolean;
}

/** Null for a reply that holds no verdict. */
export function parseVerdict(reply: string): Verdict | null {
  const verdict = (reply.match(SHALLOW_OBJECT) ?? [])
    .map((candidate) => fieldsOf(parseJson(candidate)))
    .findLast(({ findings }) => Array.isArray(findings));
  if (!verdict) return null;
  const wrong = recordsOf(verdict.findings)
    .filter((finding) => finding.wrong === true)
    .map(({ answer }) => textOf(answer).trim().replace(QUOTED_WHOLE, "$1"));
  return { wrong: wrong.filter(Boolean), isCovered: verdict.allInSources === true };
}
