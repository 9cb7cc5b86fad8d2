import { elementsIn, type OfficePackage } from "../office-package.ts";
import type { Painting } from "../pdf/shown-pages.ts";
import { MAIN } from "./clause-numbers.ts";

interface Page extends Pick<Painting, "context"> {
  readonly width: number;
  readonly height: number;
  readonly scale: number;
}

/** Paper is drawn white. */
const INK = 250;

/** How much of it is in use between its margins, lines to write on too. By that a text is too long which should have a page less. */
export async function lastPageFilled(
  file: OfficePackage,
  { context, width, height, scale }: Page,
): Promise<string> {
  const margins = elementsIn(await file.part(MAIN), "pgMar").at(-1);
  const [above = 0, below = 0] = ["w:top", "w:bottom"].map(
    (name) => (Math.abs(Number(margins?.getAttribute(name))) / 20) * scale,
  );
  const [across, down] = [Math.floor(width * scale), Math.floor(height * scale - above - below)];
  const { data } = context.getImageData(0, Math.floor(above), across, down);
  const last = data.findLastIndex((value) => value < INK);
  return `${Math.ceil((100 * (last + 1)) / data.length)}%`;
}
