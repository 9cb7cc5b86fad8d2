import type { Request } from "playwright-core";
import { parseJson } from "../../../../shared/values/index.ts";
import type { ShownCall } from "../../../../shared/web-systems/index.ts";
import { readableText } from "../../run/api/html.ts";

/** What one request of a page's scripts has brought. */
export interface PageAnswer {
  /** Without its query. */
  readonly endpoint: string;
  readonly request: Request;
  readonly text: string;
  /** Of one whose name does not say that it reads. */
  readonly call?: ShownCall;
}

/** What a tool would give of such an answer. */
function toldBy(answer: string): string {
  const json = /^\s*[[{]/.test(answer) ? parseJson(answer) : undefined;
  return json === undefined ? readableText(answer) : JSON.stringify(json);
}

/**
 * The answer with which the page's scripts have filled it. Null when none explains it, and undefined for a page that came
 * with what it shows: its own address brings that.
 */
export function dataSourceOf(
  shown: readonly string[],
  html: string,
  answers: readonly PageAnswer[],
): PageAnswer | null | undefined {
  const countIn = (answer: string) => {
    const told = toldBy(answer);
    return shown.filter((text) => told.includes(text)).length;
  };
  if (!html || shown.length === 0) return undefined;
  const inPage = countIn(html);
  if (2 * inPage >= shown.length) return undefined;
  const [best] = answers
    .map((answer) => ({ answer, count: countIn(answer.text) }))
    .sort((left, right) => right.count - left.count);
  return best && best.count > inPage ? best.answer : null;
}
