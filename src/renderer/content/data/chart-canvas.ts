import { asChartLine } from "../../../shared/text-direction/index.ts";
import { el } from "../../base/index.ts";

/**
 * The chart library draws every line from the left, also those that it makes itself of a name and its share. Each is set in
 * order as it is drawn; how the chart runs is told by the element that it stands in.
 */
export function createCanvas(): HTMLCanvasElement {
  const canvas = el("canvas", "");
  const context = canvas.getContext("2d");
  if (!context) return canvas;
  for (const name of ["fillText", "strokeText"] as const) {
    const draw = context[name].bind(context);
    context[name] = (text, ...place) => {
      const around = canvas.closest<HTMLElement>("[dir]")?.dir === "rtl" ? "rtl" : undefined;
      draw(asChartLine(text, around), ...place);
    };
  }
  return canvas;
}
