import { officeCommand, writeOutput } from "./office-call.ts";
import { pngOfSvg } from "./picture.ts";

export const drawSvg = officeCommand(["FILE.svg OUTPUT.png"], async (call) => {
  const source = call.input(".svg");
  const output = call.output(".png");
  const { data, info } = await pngOfSvg(source);
  return { ...(await writeOutput(output, data)), width: info.width, height: info.height };
});
