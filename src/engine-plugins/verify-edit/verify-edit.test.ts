/*
 * Drives the plug-in through its before and after hooks and checks what it appends to a tool's
 * output. The files are real and lie in one temporary folder, which is deleted after the last
 * test. The cases cover broken or overlapping drawings, JSON and JavaScript, then drawings made by
 * a command, and then numbers among Arabic words. All of them share one plug-in instance, so what
 * it remembers carries over, and each case has a file name of its own.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterAll, expect, it } from "vitest";
import { VerifyEditPlugin } from "./index.ts";

const folder = mkdtempSync(path.join(tmpdir(), "verify-edit-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

type Hook = (call: object, result: { output: string }) => Promise<void>;
const plugin = (await VerifyEditPlugin({ directory: folder } as never)) as unknown as Record<string, Hook>;

/** What the model is told about a tool's work. */
async function told(tool: string, args: object, output = "", work: () => void = () => undefined) {
  const call = { tool, args, sessionID: "s", callID: "c" };
  const result = { output };
  // The order matters: `work` runs between the two hooks, so a file that it writes is newer than
  // the start of the call.
  await plugin["tool.execute.before"]?.(call, result);
  work();
  await plugin["tool.execute.after"]?.(call, result);
  // The hooks change `result.output` in place. Cutting off the original length leaves only what
  // was added, or an empty string.
  return result.output.slice(output.length);
}

/**
 * The file is already there when the before hook runs, and nothing happens between the hooks.
 */
const write = (name: string, content: string) => {
  const filePath = path.join(folder, name);
  mkdirSync(path.dirname(filePath), { recursive: true });
  writeFileSync(filePath, content);
  return told("write", { filePath });
};
const svg = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg">${content}</svg>`;

// A row without a third entry must bring no message. In `two.svg` the boxes are 16.8 high and lie
// 1 apart, so they share 15.8 / 16.8, about 0.94, which is over the threshold of 0.35. In
// `lines.svg` the second line stands 1.2 * 14 = 16.8 lower, a full box height, so the boxes only
// touch. In `turned.svg` the texts coincide, but the rotation ends the layout check.
it.each([
  ["two.svg", svg('<text x="1" y="9">Alpha</text><text x="1" y="10">Gamma</text>'), "overlapping text"],
  [
    "lines.svg",
    svg('<text x="1" y="9"><tspan x="1">Alpha</tspan><tspan x="1" dy="1.2em">Gamma</tspan></text>'),
  ],
  [
    "groups.svg",
    svg(
      '<g transform="translate(0 0)"><text x="1" y="9">Alpha</text></g><g transform="translate(0,40)"><text x="1" y="9">Gamma</text></g>',
    ),
  ],
  [
    "turned.svg",
    svg('<g transform="rotate(90)"><text x="1" y="9">Alpha</text><text x="1" y="9">Gamma</text></g>'),
  ],
  [".devcontainer/devcontainer.json", '{\n  // The image\n  "image": "node",\n}'],
  ["broken.json", '{"a": }', "Invalid JSON"],
  ["decorated.js", "@customElement('a')\nexport class A {}"],
  ["typed.js", "// @flow\nfunction add(a: number): number { return a; }"],
  ["cut.js", "function add(a) {\n  return a;", "Unexpected end of input"],
])("judges %s", async (name, content, finding = "") => {
  const said = await write(name, content);
  if (finding) expect(said).toContain(finding);
  else expect(said).toBe("");
});

it("judges only the drawings that a command has made", async () => {
  const old = path.join(folder, "old.svg");
  writeFileSync(old, "no drawing");
  // The content has no `<svg` tag, so this file would be reported if it were looked at. Only its
  // old modification time keeps it out.
  utimesSync(old, 1_000_000, 1_000_000);
  // The output also names two files that do not exist, and these must be passed over without an
  // error. Only `new.svg` is written during the call.
  const output = '<link href="/vite.svg">\nremoved ./gone.svg\n./old.svg\n./new.svg';
  const said = await told("bash", {}, output, () => writeFileSync(path.join(folder, "new.svg"), "none"));
  expect(said).toMatch(/new\.svg does not contain an <svg> root/);
  expect(said).not.toMatch(/old|gone|vite/);
});

/**
 * Each page carries `2-3` behind an Arabic word in its title. Rows that expect silence, such as
 * `d.html`, therefore also show that the title is not reported. The `tel` class lets rows test
 * numbers that a style sheet keeps in order.
 */
const page = (body: string) =>
  `<html dir="rtl"><style>.tel { direction: ltr; unicode-bidi: embed }</style><title>مبنى 2-3</title>${body}</html>`;
const script = (code: string) => page(`<script>${code}</script>`);

// The third entry is the line as the message quotes it, without tags and, for `g.ics`, with the
// folded line joined. Rows without it have their numbers in order already, have no Arabic around
// them, or lie in the work folder.
it.each([
  ["a.html", page("<p>هاتف <b>011-4567890</b> تحويلة 204</p>"), "هاتف 011-4567890 تحويلة 204"],
  ["b.html", page("<td>الهاتف</td><td>+966 55 123 4567</td><td>18,500 ريال</td>"), "+966 55 123 4567"],
  ["c.html", page('<p>مبنى <i style="direction: ltr">2-3</i></p>'), "مبنى 2-3"],
  ["d.html", page('<p>هاتف <bdi dir="ltr">011-4567890</bdi> أو &lrm;011-4567891</p>')],
  ["e.html", page('<td dir="ltr"><div>+966 55 123 4567</div></td><p>مبنى <i class="tel">2-3</i></p>')],
  ["f.html", "<p>Call 011-4567890</p>"],
  ["in-data.html", script(`add({ phone: "011-4567890", day: "2027-01-10" }); // "2-3"`), "011-4567890"],
  ["in-text.html", script(`say('غرفة <bdi>1-4</bdi>', 'هاتف 011-4567890')`), "هاتف 011-4567890"],
  ["in-order.html", script(`say("011-4567890", (tel) => \`هاتف <b class="tel">\${tel}</b>\`)`)],
  ["in-element.html", script('add("011-4567890", document.createElement("bdi"))')],
  ["a.svg", svg('<text>هاتف <tspan font-size="9">011-4567890</tspan></text>'), "هاتف 011-4567890"],
  ["b.svg", svg('<text>هاتف <tspan direction="ltr" unicode-bidi="embed">011-4567890</tspan></text>')],
  ["g.ics", "BEGIN:VEVENT\r\nUID:مبنى 2-3\r\nLOCATION;LANGUAGE=ar:غرفة\r\n  1-4\r\nEND:VEVENT", "غرفة 1-4"],
  ["h.txt", "الدوام من 7:30 إلى 13:15\nهاتف 011-4567890", "هاتف 011-4567890"],
  ["i.txt", "هاتف \u200e011-4567890"],
  [".tovix-work/a1/j.html", page("هاتف 011-4567890")],
])("tells which numbers readers of %s see turned", async (name, content, line = "") => {
  const said = await write(name, content);
  // Both reasons, for markup and for scripts, end in "Arabic words", so one pattern fits all rows.
  // The full stop right behind the quoted line proves that no second line was listed.
  if (line) expect(said).toContain(`Arabic words: ${JSON.stringify(line)}. `);
  else expect(said).toBe("");
  // Writing the same content again must bring nothing, even where the first writing brought a
  // message.
  expect(await write(name, content)).toBe("");
});

// These rows reach the branch in which all lines found are unclear, so the question comes without
// the claim about turned numbers. The page and the plain text go through different readers.
it.each([
  ["fees.html", page("<p>الرسوم 2150 2875 3640</p>")],
  ["fees.txt", "الرسوم 2150 2875 3640"],
])(
  "asks whether three fees in %s are one number, and doesn't say that they are turned",
  async (name, content) => {
    const said = await write(name, content);
    expect(said).toContain("2150 2875 3640 or 2150، 2875، 3640. Several are right as they are. For one: ");
    expect(said).not.toContain("see numbers turned");
  },
);
