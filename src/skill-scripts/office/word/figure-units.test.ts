/*
 * Checks how `unitsOf` groups pictures, captions and the lines between them, using lines of text
 * parted by "|". Each line becomes one paragraph, and the groups are written back in the same
 * notation.
 */
import { DOMParser, type Element } from "@xmldom/xmldom";
import { expect, test } from "vitest";
import { childrenOf } from "../templates/paragraphs.ts";
import { unitsOf } from "./figure-units.ts";

/** "*" is a picture. */
function figuresOf(text: string): string[] {
  const lines = text.split("|");
  const content = lines.map(
    (line) => `<w:p><w:r>${line === "*" ? "<w:drawing/>" : `<w:t>${line}</w:t>`}</w:r></w:p>`,
  );
  const xml = `<w:body xmlns:w="w">${content.join("")}</w:body>`;
  const body = new DOMParser().parseFromString(xml, "text/xml").documentElement as Element;
  // The body has one child for each line, so a place among the blocks is also an index into
  // `lines`.
  return unitsOf(childrenOf(body)).map(({ places }) => places.map((place) => lines[place]).join("|"));
}

// Where captions stand is settled by how many find a picture on one side. With 图1 to 图4, all four
// have one above but only three have one below, so above wins and the picture before "Text." stays
// alone. Figures 1 to 3 with dots find three on either side, so pictures and captions all stay
// apart.
test.each([
  [
    "notes that look like captions",
    "*|注:甲。|图 1 湖|Fig. 1 Lake|Text.|*|注:乙。|图 2 河|*|图 3 海",
    ["*|注:甲。|图 1 湖|Fig. 1 Lake", "*|注:乙。|图 2 河", "*|图 3 海"],
  ],
  [
    "a name below each picture",
    "Text.|*|(a) Dry|*|(b) Wet|Figure 1: Pond|*|Figure 2: Lake",
    ["*|(a) Dry|*|(b) Wet|Figure 1: Pond", "*|Figure 2: Lake"],
  ],
  ["a logo above a list of figures", "*|Figures|Figure 1: Pond|Figure 2: Lake|Text.", ["*"]],
  [
    "a captioned picture above a caption without one",
    "*|Figure 1: Pond|See there.|Figure 2: Lake|Text.|*|Figure 3: Sea",
    ["*|Figure 1: Pond", "*|Figure 3: Sea"],
  ],
  [
    "notes above all captions, and a picture below each but the last",
    "*|注:甲。|图1湖|*|注:乙。|图2河|*|注:丙。|图3海|Text.",
    ["*|注:甲。|图1湖", "*|注:乙。|图2河", "*|注:丙。|图3海"],
  ],
  [
    "other figures tell on which side captions stand where a picture is on both",
    "*|图1湖|*|图2河|*|(a) 左|图3海|*|Text.|*|图4山",
    ["*|图1湖", "*|图2河", "*|(a) 左|图3海", "*", "*|图4山"],
  ],
  [
    "nobody can tell it where both sides fit",
    "*|Figure 1. Pond|*|Figure 2. Lake|*|(a) Dry|Figure 3. Sea|*|Text.",
    ["*", "Figure 1. Pond", "*", "Figure 2. Lake", "*", "Figure 3. Sea", "*"],
  ],
  ["dates that are no numbers of figures", "*|摄于2023年4月|*|摄于2024年8月|Text.", ["*", "*"]],
  ["the title of an invoice below a logo", "*|Ann Lee|Bay Road 3|Invoice 12|Dear Bo,", ["*"]],
])("lines between pictures and their caption belong to the figure: %s", (_, text, figures) => {
  // Lines that belong to no figure are missing from the result, and the order of the figures
  // counts.
  expect(figuresOf(text)).toEqual(figures);
});
