/*
 * Draws an SVG as a PNG and writes it, and only then looks in the source for texts to check
 * against the drawn size.
 */
import { officeCommand, writeOutput } from "./office-call.ts";
import { pngOfSvg } from "./picture.ts";
import { textsToCheck } from "./svg-edges.ts";

export const drawSvg = officeCommand(["FILE.svg OUTPUT.png [--dpi 600]"], async (call) => {
  const source = call.input(".svg");
  const output = call.output(".png");
  const { data, info } = await pngOfSvg(source, call.dpi);
  const written = await writeOutput(output, data);
  // These are only hints, and the picture is there.
  const toCheck = await textsToCheck(source, info).catch(() => ({}));
  // If that search fails, toCheck is empty and the answer holds just the file and its size.
  return { ...written, width: info.width, height: info.height, ...toCheck };
});
