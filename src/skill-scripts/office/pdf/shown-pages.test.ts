/*
 * Builds a tiny PDF by hand, paints it at one pixel a point and compares one dot from each third
 * of a masked black bar.
 */
import { expect, test } from "vitest";
import { openPdf } from "./shown-pages.ts";

test("a mask lets through as much colour as it is bright, as below a blurred shadow", async () => {
  const mask = "0 0 10 10 re f 0.5 g 10 0 10 10 re f 1 g 20 0 10 10 re f";
  // The white dot before it is over by then.
  const shown = "0 g q 1 g 0 0 1 1 re f Q /Masked gs 0 0 30 10 re f";
  const stream = (text: string, about = "") =>
    `<<${about}/Length ${text.length}>> stream\n${text}\nendstream`;
  const group = "/Type/XObject/Subtype/Form/BBox[0 0 30 10]/Group<</S/Transparency/CS/DeviceGray>>";
  // Objects are numbered by their place here, from 1, so the order must fit the references: 4 is
  // the page's content, 5 the mask.
  const objects = [
    "<</Type/Catalog/Pages 2 0 R>>",
    "<</Type/Pages/Kids[3 0 R]/Count 1>>",
    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 30 10]/Contents 4 0 R/Resources<</ExtGState<</Masked<</SMask<</S/Luminosity/G 5 0 R>>>>>>>>>>",
    stream(shown),
    stream(mask, group),
  ];
  const body = objects.map((object, index) => `${index + 1} 0 obj ${object} endobj\n`).join("");
  const { document, paint } = await openPdf(Buffer.from(`%PDF-1.4\n${body}trailer <</Root 1 0 R>>`));
  const { context } = await paint(await document.getPage(1), 1);
  const colours = [5, 15, 25].map((across) => context.getImageData(across, 5, 1, 1).data[0]);
  await document.destroy();
  // Black over white: the mask's black third hides it (255), the grey one lets half through (127),
  // the white one all (0).
  expect(colours).toEqual([255, 127, 0]);
});
