import { parseJson } from "../../../../shared/values/index.ts";
import { readableText } from "../../run/api/html.ts";

/** What a tool would give of such an answer. */
function toldBy(answer: string): string {
  const json = /^\s*[[{]/.test(answer) ? parseJson(answer) : undefined;
  return json === undefined ? readableText(answer) : JSON.stringify(json);
}

/**
 * The address whose answer the page's scripts have filled it with. Empty when none of the answers explains it, and
 * undefined for a page that came with what it shows: its own address brings that.
 */
export function dataSourceOf(
  shown: readonly string[],
  html: string,
  answers: ReadonlyMap<string, string>,
): string | undefined {
  const countIn = (answer: string) => {
    const told = toldBy(answer);
    return shown.filter((text) => told.includes(text)).length;
  };
  if (!html || shown.length === 0) return undefined;
  const inPage = countIn(html);
  if (2 * inPage >= shown.length) return undefined;
  const [best] = [...answers]
    .map(([address, answer]) => ({ address, count: countIn(answer) }))
    .sort((left, right) => right.count - left.count);
  return best && best.count > inPage ? best.address : "";
}
