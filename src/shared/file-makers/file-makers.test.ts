/*
 * Checks, on small files built as strings, which makers are read from a photo's notes, which
 * addresses give away a local folder, and which first bytes count as a film's.
 */
import { expect, test } from "vitest";
import { isFilm, localFileOf, readPhotoNotes } from "./index.ts";

const bytes = (text: string) => new TextEncoder().encode(text);

test("a photo's notes name who took it, whose camera that was and who holds the rights, whatever has written them", () => {
  // The length counts bytes, not letters: "Éva Nagy" has 8 letters and 9 bytes. Kind and length
  // must stay below 128, as `bytes` would write a higher one as two bytes.
  const entry = (kind: number, text: string) =>
    `\x1c\x02${String.fromCharCode(kind)}\0${String.fromCharCode(bytes(text).length)}${text}`;
  const iptc = bytes(`${entry(5, "Lake")}${entry(80, "Éva Nagy")}${entry(116, "Riba & Sons")}`);
  const xmp = bytes(
    "<x xmp:CreatorTool='Any'><dc:creator><rdf:Seq><rdf:li>فرح ناصر</rdf:li></rdf:Seq></dc:creator>" +
      '<a aux:OwnerName="A &amp; B"/></x>',
  );
  expect(readPhotoNotes({ iptc, xmp })).toEqual({
    hasPlace: false,
    makers: ["فرح ناصر", "A & B", "Éva Nagy", "Riba & Sons"],
  });
  expect(readPhotoNotes({ exif: bytes("Exif\0\0MM\0*\0\0\xff") })).toEqual({ hasPlace: false, makers: [] });
});

test("a camera's long code does not hold up the look at a photo's notes", () => {
  // The `\b` in the pattern lets a name begin only once in this run of letters. Tried from each of
  // the 300,000, the search would take about 45 billion steps.
  const xmp = bytes(`<x GCamera:HdrPlusMakernote="${"A".repeat(300_000)}" tiff:Artist="Éva Nagy"/>`);
  expect(readPhotoNotes({ xmp }).makers).toEqual(["Éva Nagy"]);
});

test.each([
  ["file:///C:\\Users\\Farah%20Nasser\\a.dotm", "C:\\Users\\Farah Nasser\\", "a.dotm"],
  ["file:///Users/farah/a.xlsx", "/Users/farah/", "a.xlsx"],
  ["\\\\server\\farah\\a.png", "\\\\server\\farah\\", "a.png"],
])("%s lay in somebody's own folder", (address, folder, name) => {
  expect(localFileOf(address)).toEqual({ folder, name });
});

test.each(["https://a.test/b/c.png", "media/image1.png", "A: left/right", "mailto:a@b.test"])(
  "%s tells of no folder",
  (address) => expect(localFileOf(address)).toBeNull(),
);

test("neither a text nor a phone's photo is taken for a film", () => {
  // "The free lunch" has "free" just where a film's mark stands, so only its first letter rules it
  // out.
  const starts = ["\0\0\0 ftypisom", "\0\0\0\x08wide\0\0\0\0", "The free lunch", "\0\0\0 ftypheic"];
  expect(starts.map((start) => isFilm(bytes(start)))).toEqual([true, true, false, false]);
});
