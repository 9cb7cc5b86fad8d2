/*
 * Converts small web pages to PDF with a real browser and checks which of their texts are reported
 * as cut off. Two pages lose text, and two print all of it in ways that make it hard to find
 * again, so a false alarm fails as well. Without Chromium the cases are skipped.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { lacksPrograms, runCommand, scratchFolder } from "../../base/testing/index.ts";
import { convertDocument } from "../convert-document.ts";

const RENT = "The tenant pays the rent on the <i>first</i> day of each month, and keeps the house clean. ";
const PARTY = "يسعدنا دعوتكم إلى حفل التخرج (الصف 3-2) يوم الخميس الساعة 6 مساءً في قاعة المدرسة. ";
/**
 * Names and prices are separate texts. A short price inside a run of missing texts isn't listed,
 * so the first case ends with "60米" and not with "3.5".
 */
const GOODS = Array.from({ length: 60 }, (_, at) => `<p>飞扬胶带 ${at + 1}米 <b>${at % 7}.5</b></p>`).join(
  "",
);

// Cases without `texts` expect no report. Their traps include hyphens, capitals, a hidden
// paragraph, a head repeated on each page and Arabic.
test.skipIf(lacksPrograms("chromium")).each([
  {
    what: "columns that go on beyond the paper",
    page: `<div style="columns: 2; height: 150mm; column-fill: auto">${GOODS}</div><p>全部含税`,
    texts: [expect.stringMatching(/^飞扬胶带 \d\d米 … 飞扬胶带 60米$/)],
  },
  {
    what: "a box that is too small",
    page: '<div style="width: 30mm; height: 5mm; overflow: hidden">Lindenstraße 14, back door</div>',
    texts: ["Lindenstraße 14, back door"],
  },
  {
    what: "nothing, over several pages with a head on each",
    page: `<body lang="en"><style>p { text-align: justify; hyphens: auto } h1 { text-transform: uppercase }</style>
      <div style="position: fixed; top: 0">Contract</div><h1>Lindenstraße</h1><p hidden>Draft of May</p>
      <div style="columns: 2">${`<p>${RENT.repeat(3)}`.repeat(20)}</div>
      <table>${`<tr><td>${RENT}<td>${RENT}`.repeat(20)}</table><div dir="rtl">${PARTY.repeat(40)}</div>${GOODS}`,
  },
  {
    what: "nothing, of cards to fold whose one half stands on its head",
    page: ["مديرة المدرسة", "أ. هيفاء الرياطي", "معلمة الإنجليزي"]
      .map((text) => `<div dir="rtl"><p style="transform: rotate(180deg)">${text}</p><p>${text}</p></div>`)
      .join(""),
  },
])("the texts that a printed web page lacks are told: $what (needs Chromium)", async ({ page, texts }) => {
  const cwd = scratchFolder();
  const start = '<!doctype html><meta charset="utf-8"><style>@page { size: A5; margin: 12mm }</style>';
  writeFileSync(path.join(cwd, "a.html"), start + page);
  const env = { ...process.env, TOVIX_SHELL_BROWSER: "/usr/bin/chromium" };
  const { stdout } = await runCommand(convertDocument, { cwd, args: ["a.html", "a.pdf"], env });
  const note = expect.stringContaining("Don't hand it over like that");
  // Whether the page was shrunk doesn't matter here, so that entry is dropped before the exact
  // comparison.
  const { shownSmaller: _, ...told } = JSON.parse(stdout);
  expect(told).toEqual({
    ...{ ok: true, output: path.join(cwd, "a.pdf"), title: "a" },
    ...(texts && { textsCut: { texts, note } }),
  });
});
