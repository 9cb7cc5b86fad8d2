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
  await plugin["tool.execute.before"]?.(call, result);
  work();
  await plugin["tool.execute.after"]?.(call, result);
  return result.output.slice(output.length);
}

const write = (name: string, content: string) => {
  const filePath = path.join(folder, name);
  mkdirSync(path.dirname(filePath), { recursive: true });
  writeFileSync(filePath, content);
  return told("write", { filePath });
};
const svg = (content: string) => `<svg xmlns="http://www.w3.org/2000/svg">${content}</svg>`;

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
  utimesSync(old, 1_000_000, 1_000_000);
  const output = '<link href="/vite.svg">\nremoved ./gone.svg\n./old.svg\n./new.svg';
  const said = await told("bash", {}, output, () => writeFileSync(path.join(folder, "new.svg"), "none"));
  expect(said).toMatch(/new\.svg does not contain an <svg> root/);
  expect(said).not.toMatch(/old|gone|vite/);
});
