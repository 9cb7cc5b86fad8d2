/*
 * Checks that words with raised or lowered letters can be named and written in the form in which
 * the agent reads them, such as "H₂O", while the file keeps plain letters with a format.
 * `deskWith` turns lines in a short notation into a.docx and returns a function that runs
 * `replaceText` on it and gives the answer with the new lines in the same notation. Each call
 * reads a.docx again, so calls on one desk don't build on each other.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { replaceText } from "./replace-text.ts";

const PLACES = { _: "subscript", "^": "superscript" };

/** Of "H_2_O" the 2 is lowered, and of "m^2^" raised. */
async function deskWith(...lines: string[]) {
  const cwd = scratchFolder();
  // The lines go into the XML unescaped, so they can't hold "&" or "<".
  const body = lines
    .map((line) => {
      // Marked pieces are kept by the brackets in the pattern: "H_2_O" gives "H", "_2_" and "O",
      // thus three runs of which the middle one is lowered.
      const runs = line.split(/(_.+?_|\^.+?\^)/).map((part) => {
        const place = Object.entries(PLACES).find(([sign]) => part.startsWith(sign))?.[1];
        const look = place ? `<w:rPr><w:vertAlign w:val="${place}"/></w:rPr>` : "";
        return `<w:r>${look}<w:t xml:space="preserve">${place ? part.slice(1, -1) : part}</w:t></w:r>`;
      });
      return `<w:p>${runs.join("")}</w:p>`;
    })
    .join("");
  const xml = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${body}</w:body></w:document>`;
  const zip = new JSZip().file("[Content_Types].xml", "<Types/>").file("word/document.xml", xml);
  writeFileSync(path.join(cwd, "a.docx"), await zip.generateAsync({ type: "uint8array" }));
  return async (changes: Record<string, string>, ...options: string[]) => {
    writeFileSync(path.join(cwd, "c.json"), JSON.stringify(changes));
    const args = ["a.docx", "c.json", "b.docx", ...options];
    const answer = JSON.parse((await runCommand(replaceText, { cwd, args })).stdout);
    // After a refusal b.docx isn't read, and there are no lines to compare.
    if (!answer.ok) return { answer, lines: [] };
    const made = await JSZip.loadAsync(readFileSync(path.join(cwd, "b.docx")));
    const text = (await made.file("word/document.xml")?.async("string")) ?? "";
    // Deleted words of tracked changes go first, so a tracked result reads like a plain one. The
    // signs are then put around each run while its format can still be seen, before the tags are
    // removed.
    const shown = text
      .replace(/<w:del .*?<\/w:del>/gs, "")
      .replace(/<w:r>((?:(?!<\/w:r>).)*)<\/w:r>/gs, (_, run: string) => {
        const words = run.replace(/<[^>]*>/g, "");
        const sign = Object.entries(PLACES).find(([, place]) => run.includes(place))?.[0] ?? "";
        return words && sign + words + sign;
      });
    const all = shown.match(/<w:p>.*?<\/w:p>/gs) ?? [];
    // Neighbouring runs of one kind are joined: "^[5]^^52^" becomes "^[5]52^". How the command
    // splits its runs therefore doesn't matter.
    return { answer, lines: all.map((line) => line.replace(/<[^>]*>/g, "").replace(/__|\^\^/g, "")) };
  };
}

const PAPER = [
  "NH_4_Cl 溶液中 c(NH_4_^＋^)",
  "K_a_＝1.8×10^－5^，共105人",
  "B．H_2_O 与 CO_2_，H_2_O",
] as const;

test.each([
  [{ "NH₄Cl": "(NH₄)₂SO₄" }, ["(NH_4_)_2_SO_4_ 溶液中 c(NH_4_^＋^)", PAPER[1], PAPER[2]]],
  [{ NH4Cl: "(NH₄)₂SO₄" }, ["(NH_4_)_2_SO_4_ 溶液中 c(NH_4_^＋^)", PAPER[1], PAPER[2]]],
  [{ "c(NH₄<sup>＋</sup>)": "c(SO₄<sup>2－</sup>)" }, ["NH_4_Cl 溶液中 c(SO_4_^2－^)", PAPER[1], PAPER[2]]],
  [{ "10<sup>－5</sup>": "10<sup>－6</sup>" }, [PAPER[0], "K_a_＝1.8×10^－6^，共105人", PAPER[2]]],
  // Named with itself, a longer phrase keeps its place from the others.
  [{ "H₂O 与": "H₂O 与", "H₂O": "H₂SO₄" }, [PAPER[0], PAPER[1], "B．H_2_O 与 CO_2_，H_2_SO_4_"]],
])(
  "letters that are raised or lowered are named and written as the agent reads them: %j",
  async (changes, lines) => {
    const change = await deskWith(...PAPER);
    for (const options of [[], ["--track", "Ann"]]) {
      const made = await change(changes, ...options);
      expect(made.lines).toEqual(lines);
      for (const name of ["looksLost", "smallSignsToCheck"]) expect(made.answer).not.toHaveProperty(name);
    }
  },
);

// The phrases have "⁻" for both signs, but the file has a true minus in "kg^−1^" and a hyphen in
// "m^-2^". Each must survive its change, and the new "ha⁻¹" takes the minus, which comes first in
// the file.
test("a raised minus or hyphen stays the one it was, and a new one is like the others", async () => {
  const change = await deskWith("12 cmol_c_ kg^−1^ wich", "5 m^-2^ s^−1^ here", "1 ha, x^2^");
  const changes = { "cmol<sub>c</sub> kg⁻¹ wich": "cmol<sub>c</sub> kg⁻¹ which", "1 ha": "1 ha⁻¹" };
  const { lines } = await change({ ...changes, "5 m⁻² s⁻¹ here": "6 g m⁻² s⁻¹ here" });
  expect(lines).toEqual(["12 cmol_c_ kg^−1^ which", "6 g m^-2^ s^−1^ here", "1 ha^−1^, x^2^"]);
});

test("a phrase whose letters also stand in line is refused, and changes no other number", async () => {
  // Without their format both lines hold "102". The phrase "10²" fits one of these two places, so
  // changing the stored letters would also hit the plain number.
  const change = await deskWith("10^2^ g", "102 g");
  expect((await change({ "10²": "10³" })).answer).toMatchObject({
    missing: ["10²"],
    message: expect.stringContaining("name more of the words around it"),
  });
});

test("new digits in line beside lowered ones are named, and what only got small letters isn't left over", async () => {
  const flat = await (await deskWith(...PAPER))({ NH4Cl: "(NH4)2CO3", "H2O 与": "H2O 和" });
  // The 4 is still lowered, but the new 2 and 3 are in line, so the word is named. "H2O" is not,
  // since the file had it before.
  expect(flat.answer.smallSignsToCheck.words).toEqual(["(NH₄)2CO3"]);
  const mended = await (await deskWith("(NH4)2SO4 和 H_2_O"))({ "(NH4)2SO4": "(NH₄)₂SO₄" });
  expect(mended.lines).toEqual(["(NH_4_)_2_SO_4_ 和 H_2_O"]);
  // The stored letters are "(NH4)2SO4" before and after, as only their format changed. That must
  // not count as an old phrase left in the text.
  expect(mended.answer).not.toHaveProperty("stillIn");
});

/** The source ends with the day on which it was read. */
const THESIS = ["它已普及^[1]^。信任不同^[2,3]^。", "[1] Ito. 12(3): 5[2027-01-01]"] as const;

// The "[1]" that opens the source and the date in brackets are in line too, yet the new citation
// is raised in the first case. Only "见文献[2]" in the running text makes the choice open, and then
// it stays as written.
test.each([
  ["raised like all others", THESIS, "^[4]^", [expect.stringContaining("不同<sup>[4]</sup>。")]],
  ["in line where another one is", [...THESIS, "见文献[2]。"], "[4]", undefined],
])("a new citation is %s", async (_, file, mark, raisedLikeOthers) => {
  const change = await deskWith(...file);
  for (const options of [[], ["--track", "Ann"]]) {
    const changes = { 它已普及: "信任不同[4]。它已普及", "Ito. 12(3)": "Bo. 12(4)" };
    const { answer, lines } = await change(changes, ...options);
    // The new sentence stands before the old ones, whose own citations must stay raised.
    expect(lines).toEqual([`信任不同${mark}。${file[0]}`, "[1] Bo. 12(4): 5[2027-01-01]", ...file.slice(2)]);
    expect(answer.raisedLikeOthers).toEqual(raisedLikeOthers);
    expect(answer).not.toHaveProperty("smallSignsToCheck");
  }
});

test("a page that is raised with its citation is not said to be in line", async () => {
  const { answer, lines } = await (await deskWith("它已普及^[4]^。"))({ "普及[4]": "普及[5]<sup>52</sup>" });
  expect(lines).toEqual(["它已普及^[5]52^。"]);
  expect(answer).not.toHaveProperty("smallSignsToCheck");
});
