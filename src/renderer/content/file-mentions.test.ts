/*
 * Checks which pieces of code count as names of files, and which files may be opened instead of
 * shown in their folder.
 */
import { expect, test } from "vitest";
import { fileMentionInfo, isOpenable } from "./file-mentions.ts";

test.each([
  ["output/chart.svg", "svg", true],
  [" /home/u/my files/report.PDF ", "pdf", true],
  ["C:\\work\\report.docx", "docx", true],
  ["file:///a%20b.pdf", "pdf", true],
  ["/tmp/out/data.zip", "zip", false],
])("%s is a file to open or to show", (text, ext, previewable) => {
  expect(fileMentionInfo(text)).toEqual({ path: text.trim(), ext, previewable });
});

test("other code is no file", () => {
  // "my file.pdf" fails by its blank, which a full path as in the cases above may have.
  const codes = [
    "",
    "v1.2",
    "a.b.c",
    "main.rs",
    "my file.pdf",
    "a:b.png",
    "/tmp/x?.png",
    "/a.png\n/b.png",
    "file://host/my share/x.png",
  ];
  expect(codes.filter(fileMentionInfo)).toEqual([]);
});

test("a file that a system could run is never opened, one that a person reads is", () => {
  const files = [
    "/w/refs.bib",
    "/w/app.log",
    "/w/report.docx",
    "/w/figure.tiff",
    "/w/all.zip",
    "/w/run.sh",
    "/w/a.bat",
    "/w/Makefile",
  ];
  // The order counts: a further file that may be opened belongs before "/w/run.sh", and the 5
  // grows with it.
  expect(files.filter(isOpenable)).toEqual(files.slice(0, 5));
});
