/*
 * Holds made-up page texts against paragraphs given in pieces, and expects an empty object when
 * nothing is missing. Latin paragraphs are found by their overlapping stretches of eight letters,
 * Arabic ones also by words on neighbouring lines.
 */
import { expect, test } from "vitest";
import { textLeftOut } from "./text-left-out.ts";

const RENT = "The tenant pays the rent on the first day of each month.";
const KEYS = "Keys are to be given back on the last day, with all copies that were made.";
const TITLE = "قائمة الأسعار - يناير ٢٠٢٧";
const HINDI = "किरायेदार को हर महीने निर्धारित तिथि पर किराया देना होगा।";

// The page break cuts 7 of the 37 stretches of `RENT`, and half are enough.
test.each([
  {
    what: "in other lines and capitals",
    pages: ["THE TEN-\nANT PAYS THE RENT ON THE\nFIRST DAY OF EACH MONTH.", KEYS],
  },
  {
    what: "over the end of a page",
    pages: [`${KEYS} The tenant pays the\n1 / 2`, "rent on the first day of each month."],
  },
  { what: "nowhere", pages: [KEYS, "1 / 2"], missing: [RENT] },
])("a text is told that stands $what, if the PDF lacks it", ({ pages, missing }) => {
  // No page has the Hindi text or "1 of 2", yet neither is reported: marks exempt the first, and
  // the second has too few letters.
  const texts = [
    [RENT],
    ["Keys are to be given back on", ", with all copies that were made."],
    ["1 of 2"],
    [HINDI],
  ];
  expect(textLeftOut(pages, texts)).toEqual(
    missing ? { textLeftOut: { texts: missing, note: expect.stringContaining("tell the user") } } : {},
  );
});

// With 21 letters, under 30, the title is sought as a whole within four lines in a row, so nine
// lines between its words make it missing.
test.each([
  { what: "its words in another order", line: "يناير قائمة الأسعار-٢٠٢٧" },
  { what: "its letters spread", line: "رRRيRRاRRنRRي رRRاRRعRRسRRأRRلRRا ةRRمRRئRRاRRق-٢ ٠ ٢ ٧" },
  { what: "its words on several lines", line: "Price الأسعار قائمة\n٢٠٢٧ - يناير" },
  { what: "some of its words", line: "يناير\nقائمة\nالأسعار", isMissing: true },
  {
    what: "its words far from each other",
    line: `الأسعار\n${"1\n".repeat(9)}قائمة\n٢٠٢٧ يناير`,
    isMissing: true,
  },
])(
  "an Arabic title is told as left out unless lines below each other have all of it: $what",
  ({ line, isMissing = false }) => {
    const answer = textLeftOut([`${RENT}\n${line}\n${KEYS}`], [[TITLE]]);
    expect("textLeftOut" in answer).toBe(isMissing);
  },
);

test("an invoice in two languages has its heading and its paragraph, also where they take several lines", () => {
  // The heading's 15 letters give 8 stretches, just enough to be checked at all.
  const texts = [
    ["المجموع Total (JOD)"],
    ["يرجى الدفع Please pay خلال أسبوعين within two weeks نقدا in cash"],
  ];
  const lines = [
    "Total المجموع",
    "(JOD)",
    "Please pay يرجى الدفع",
    "within two خلال أسبوعين",
    "in cash نقدا weeks",
  ];
  expect(textLeftOut([lines.join("\n")], texts)).toEqual({});
});

test("an Arabic text whose lengthening stroke stands elsewhere in the PDF is there", () => {
  // Both sides drop the stroke before they are compared, so all 9 stretches match.
  const page = `${RENT}\nليفودوباقبل الأكل ب30 ـ دقيقة\n${KEYS}`;
  expect(textLeftOut([page], [["قبل الأكل بـ 30 دقيقة"]])).toEqual({});
});
