import { expect, test } from "vitest";
import { textLeftOut } from "./text-left-out.ts";

const RENT = "The tenant pays the rent on the first day of each month.";
const KEYS = "Keys are to be given back on the last day, with all copies that were made.";
const TITLE = "قائمة الأسعار - يناير ٢٠٢٧";
const HINDI = "किरायेदार को हर महीने निर्धारित तिथि पर किराया देना होगा।";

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

test.each([
  { what: "its words in another order", line: "يناير قائمة الأسعار-٢٠٢٧" },
  { what: "its letters spread", line: "رRRيRRاRRنRRي رRRاRRعRRسRRأRRلRRا ةRRمRRئRRاRRق-٢ ٠ ٢ ٧" },
  { what: "some of its words, and others on the next line", line: "يناير\nقائمة\nالأسعار", isMissing: true },
])(
  "an Arabic title is told as left out unless a line has all of it: $what",
  ({ line, isMissing = false }) => {
    const answer = textLeftOut([`${RENT}\n${line}\n${KEYS}`], [[TITLE]]);
    expect("textLeftOut" in answer).toBe(isMissing);
  },
);

test("an Arabic text whose lengthening stroke stands elsewhere in the PDF is there", () => {
  const page = `${RENT}\nليفودوباقبل الأكل ب30 ـ دقيقة\n${KEYS}`;
  expect(textLeftOut([page], [["قبل الأكل بـ 30 دقيقة"]])).toEqual({});
});
