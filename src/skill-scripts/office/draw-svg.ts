import { officeCommand, writeOutput } from "./office-call.ts";
import { pngOfSvg } from "./picture.ts";

export const drawSvg = officeCommand(["FILE.svg OUTPUT.png [--dpi 600]"], async (call) => {
  const source = call.input(".svg");
  const output = call.output(".png");
  const { data, info } = await pngOfSvg(source, call.dpi);
  return { ...(await writeOutput(output, data)), width: info.width, height: info.height };
});
