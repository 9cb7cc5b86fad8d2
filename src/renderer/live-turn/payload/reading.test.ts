/*
 * Pins down how tool inputs and results are read into objects, plain text, media blocks and file
 * paths. Most cases feed a literal value to one reader and compare the whole outcome, so an extra
 * or a missing field fails as well. The last test bounds the time that parsing takes on long,
 * malformed markup.
 */
import { expect, test } from "vitest";
import { cpuMsOf } from "../../../shared/testing/cpu-time.ts";
import {
  generatedFilesFromPayload,
  generatedMediaFromPayload,
  normalizeToolResult,
  parseGeneratedMedia,
  parseToolInput,
  parseToolResult,
  toolFilePath,
} from "./reading.ts";

/**
 * Keeps one inner array for each block, so an empty outer array means that no block came back at
 * all.
 */
const paths = (text: string) => parseGeneratedMedia(text).map(({ files }) => files.map(({ path }) => path));

test("an input is read whole, as it streams in, and not at all", () => {
  // The `preview` key is taken out of the payload. Below, JSON that is cut off is kept raw under
  // its own key, and a bare value such as 42 is wrapped so that the caller still gets an object.
  expect(parseToolInput({ input: { command: "ls", preview: "Bash ls" } })).toEqual({ command: "ls" });
  expect(parseToolInput({ input: {}, partialJson: '{"command":"l' })).toEqual({
    __partialJson: '{"command":"l',
  });
  expect(parseToolInput({ partialJson: "42" })).toEqual({ value: 42 });
  expect(parseToolInput({ input: {} })).toBeNull();
});

// Each row holds the raw result, what `parseToolResult` makes of it, and what
// `normalizeToolResult` makes of it. In the fourth row the content is itself JSON, so its inner
// "x" becomes the text and the exit code is left out of the plain form.
test.each<[unknown, unknown, unknown]>([
  ["plain", { content: "plain" }, { content: "plain", truncated: false, fullText: "" }],
  ["[1]", [1], { content: "[1]", truncated: false, fullText: "" }],
  [
    { content: "a", truncated: true, fullText: "abc" },
    { content: "a", truncated: true, fullText: "abc" },
    { content: "a", truncated: true, fullText: "abc" },
  ],
  [
    { content: '{"content":"x","exitCode":1}', truncated: false },
    { content: "x", exitCode: 1 },
    { content: "x", truncated: false, fullText: "" },
  ],
  [{ rows: 1 }, { rows: 1 }, { content: '{\n  "rows": 1\n}', truncated: false, fullText: "" }],
])("the result %j is read as an object and as text", (result, payload, plain) => {
  expect(parseToolResult(result)).toEqual(payload);
  expect(normalizeToolResult(result)).toEqual(plain);
});

test("declared media come back with the exact paths that were saved", () => {
  // Entities are decoded once: `&amp;lt;` becomes `&lt;`, not `<`. Of the first block only the
  // first file counts; the others have a placeholder path, single quotes, a tag that does not
  // close itself, or another tag name. The last block is never closed and yields nothing.
  const text = `Saved. <generated_media type="image"><task_id> t&amp;1 </task_id>
    <file path="/w/a &amp;lt; b.png" bytes="12" mimeType="image/png"/> <file path="/path/to/x.png"/>
    <file path='/w/single.png'/> <file path="/w/open.png"></file> <files path="/w/other.png"/>
    </generated_media> <generated_media><file path="C:\\w\\b.mp4" /></generated_media>
    <generated_media type="image"><file path="/w/unfinished.png"/>`;
  expect(parseGeneratedMedia(text)).toEqual([
    { type: "image", taskId: "t&1", files: [{ path: "/w/a &lt; b.png", bytes: 12, mimeType: "image/png" }] },
    { type: "file", taskId: "", files: [{ path: "C:\\w\\b.mp4", bytes: 0, mimeType: "" }] },
  ]);
  expect(paths('<generated_media><file path="D:/Your-Path/a.png"/></generated_media>')).toEqual([]);
});

test("a listing that names generated pictures declares none", () => {
  const stdout = "/w/My Workbench/generated-assets/image-1.png";
  expect(generatedMediaFromPayload({ stdout })).toEqual([]);
});

test("files of a script's result are listed once, and never those of a failed run", () => {
  // The second entry equals the first once trimmed, "p3.png" has no folder separator, and the last
  // two are a placeholder and a number, which leaves two pictures after the document.
  const images = ["/w/p1.png", " /w/p1.png ", { path: "/w/p2.png" }, "p3.png", "/your-path/x.png", 4];
  expect(generatedFilesFromPayload({ ok: true, output: "/w/a.docx", images })).toEqual([
    { path: "/w/a.docx" },
    { path: "/w/p1.png" },
    { path: "/w/p2.png" },
  ]);
  expect(generatedFilesFromPayload({ ok: false, output: "/w/a.docx" })).toEqual([]);
});

test("only a call that writes is known by its file, however the engine spells it", () => {
  expect(toolFilePath({ name: "Edit", input: { filePath: "/w/a.ts" } })).toBe("/w/a.ts");
  expect(toolFilePath({ name: "read", input: { filePath: "/w/a.ts" } })).toBe("");
});

test("hostile output is read in no time", () => {
  const cpuMs = cpuMsOf(() => {
    // Each piece is repeated 100,000 times inside an opening tag, which would make a pattern that
    // backtracks take far longer than the limit.
    for (const piece of ["<generated_media ", "<generated_media>", "a", "<generated_media><file ", ' a="'])
      parseGeneratedMedia(`<generated_media ${piece.repeat(100_000)}></generated_media>`);
  });
  expect(cpuMs).toBeLessThan(5_000);
});
