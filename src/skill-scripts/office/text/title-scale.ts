/* How large the title of a document is. */
import { titleWithWholeWords, withoutShortLastLine } from "../look.ts";
import { type Manuscript, textWidthOf } from "./manuscript.ts";
import { headingScale, TYPE_SCALE } from "./type-scale.ts";

/** By its usual size. It stays larger than the headings below it. */
const LEAST_TITLE = 0.7;
/** In points. Such letters are a title's beside any text. */
const LARGE_TITLE = 30;

/** By the size of the text. */
export function titleScaleOf({
  title,
  size,
  page,
  blocks,
}: Pick<Manuscript, "title" | "size" | "page" | "blocks">): number {
  const width = textWidthOf({ page, columns: 1 });
  const largest = withoutShortLastLine([title], size * TYPE_SCALE.title, width);
  const below = blocks.map((one) => (one.kind === "heading" ? headingScale(one.level) : TYPE_SCALE.subtitle));
  const least = Math.min(largest * LEAST_TITLE, Math.max(LARGE_TITLE, size * Math.max(...below, 1)));
  return titleWithWholeWords(title, largest, width, least) / size;
}
