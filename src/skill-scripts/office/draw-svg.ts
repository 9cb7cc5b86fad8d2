import { officeCommand, refusal, writeOutput } from "./office-call.ts";
import { pngOfSvg } from "./picture.ts";

export const drawSvg = officeCommand(["FILE.svg OUTPUT.png [--dpi 600]"], async (call) => {
  const source = call.input(".svg");
  const output = call.output(".png");
  const dpi = call.options.dpi === undefined ? undefined : Number(call.options.dpi);
  if (dpi !== undefined && !(dpi > 0)) throw refusal("USAGE", "--dpi takes a number, such as 600.");
  const { data, info } = await pngOfSvg(source, dpi);
  return { ...(await writeOutput(output, data)), width: info.width, height: info.height };
});
