import { expect, test } from "vitest";
import { mapPlainSegments } from "../../base/index.ts";
import {
  localFilePathFromUrl,
  localMediaUrlFromPath,
  resolveRelativeLocalPath,
  sanitizeUrl,
} from "./addresses.ts";
import { renderMathBlocks } from "./math.ts";
import { isMermaidCode, sanitizeMermaidSource } from "./mermaid-detect.ts";
import { partText, splitMarkdown } from "./stream-prefix.ts";
import { repairMarkdownTables } from "./tables.ts";

test.each([
  ["a missing separator is added", "| a | b |\n| 1 | 2 |", "| a | b |\n| --- | --- |\n| 1 | 2 |"],
  ["a short one is widened", "| a | b |\n|:-:|--|\n| 1 | 2 |", "| a | b |\n|:---:|---|\n| 1 | 2 |"],
  ["a single line is no table", "either a | b\nor c", "either a | b\nor c"],
  ["a line before the header changes nothing", "see a | b\n| a | b |\n| --- | --- |\n| 1 | 2 |", null],
  ["code is left alone", "```sh\nls | wc\ncat a | wc\n```", null],
  ["so is code in a list", "1. Run:\n\n    ```sh\n    ls | wc\n    cat a | wc\n    ```", null],
  ["and a formula", "$$\n|x| + |y|\n|z| + |w|\n$$", null],
  ["and prose with pipes in code", "use `a | b`\nor `c | d`", null],
])("tables: %s", (_name, source, repaired) => {
  expect(repairMarkdownTables(source)).toBe(repaired ?? source);
});

test("a pipe in code does not end a cell", () => {
  expect(repairMarkdownTables("| a | b |\n| --- | --- |\n| `x|y` | 2 |")).toContain("| `x\\|y` | 2 |");
});

test("only text outside of code is changed", () => {
  const source = "a `a ``a` a\n\n````\na\n```\na\n````\n`a\n\na` ``a`` a";
  expect(mapPlainSegments(source, (text) => text)).toBe(source);
  expect(mapPlainSegments(source, (text) => text.replaceAll("a", "b"))).toBe(
    "b `a ``a` b\n\n````\na\n```\na\n````\n`b\n\nb` ``a`` b",
  );
});

test("formulas are drawn, money and code are not", () => {
  const renderer = { renderToString: (formula: string) => `<${formula}>` };
  const drawn = (text: string) =>
    renderMathBlocks(text, renderer).replace(/<span class="markdown-math-(\w+)">(.*?)<\/span>/g, "[$1 $2]");
  const cases = {
    "so $x$, ($y$)": "so [inline <x>], ([inline <y>])",
    "$$a\n+b$$ and \\[c\\] and \\(d\\)": "[block <a&#10;+b>] and [block <c>] and [inline <d>]",
    "from $5 to $6 or US$7 $ $": "from $5 to $6 or US$7 $ $",
    "`$x$` $a_1$": "`$x$` [inline <a&#95;1>]",
  };
  for (const [text, expected] of Object.entries(cases)) expect(drawn(text)).toBe(expected);
  expect(renderMathBlocks("$x$", null)).toBe("$x$");
});

test.each([
  ["a paragraph", "one\n\n", "one\n\n"],
  ["nothing before a blank line", "one\ntwo", ""],
  ["not within code", "```\na\n\nb", ""],
  ["after code", "```\na\n\nb\n```\n\nc", "```\na\n\nb\n```\n\n"],
  ["not within a formula", "$$\na\n\nb\n", ""],
  ["not within a list", "one\n\n- a\n\n- b\n\n  more\n\n", "one\n\n"],
  ["after a list", "- a\n\n- b\n\nnext\nline", "- a\n\n- b\n\n"],
  ["not within an open element", "<details>\n\ntext\n\n", ""],
])("a growing text is settled: %s", (_name, text, settled) => {
  expect(partText(text, 1000)).toEqual({ closed: [], settled, open: text.slice(settled.length) });
});

test("a long text is parted without loss, and links keep their addresses", () => {
  const text = Array.from({ length: 40 }, (_, index) => `Part ${index}\n\n- a\n\n- b`).join("\n\n");
  expect(splitMarkdown(text, 100).length).toBeGreaterThan(3);
  expect(splitMarkdown(text, 100).join("")).toBe(text);
  const pieces = splitMarkdown(`[it][1]\n\n${text}\n\n[1]: https://example.org`, 100);
  expect(pieces[0]).toContain("[1]: https://example.org");
});

test("addresses are accepted by what they can do", () => {
  const accepted = ["https://a.b", "mailto:a@b.c", "/tmp/a.pdf", "#part", "file:///tmp/a.pdf", "C:\\a.pdf"];
  const refused = ["", "javascript:alert(1)", "guide.md", "vbscript:x", "data:text/html,x", "file://host/a"];
  for (const address of accepted) expect(sanitizeUrl(address, "link"), address).toBe(address);
  for (const address of refused) expect(sanitizeUrl(address, "link"), address).toBeNull();
  expect(sanitizeUrl("data:image/png;base64,AA", "image")).not.toBeNull();
  for (const address of ["//host/share/x.png", "file://host/share/x.png", "/\\host\\x.png", "a/b.png"])
    expect(localFilePathFromUrl(address), address).toBeNull();
});

test("local images are looked for beside their document", () => {
  const base = "/docs/guide/readme.md";
  expect(resolveRelativeLocalPath("./img/a.png", base)).toBe("/docs/guide/img/a.png");
  expect(resolveRelativeLocalPath("../../../x.png", base)).toBe("/x.png");
  expect(resolveRelativeLocalPath("a b.png", "file:///C:/my%20docs/b.md")).toBe("C:/my docs/a b.png");
  expect(resolveRelativeLocalPath("a.png", "")).toBeNull();
  expect(localMediaUrlFromPath("/tmp/50 %#.png")).toBe("app-file://media/%2Ftmp%2F50%20%25%23.png");
  expect(localMediaUrlFromPath("file:///C:/a%20b.png")).toBe("app-file://media/C%3A%2Fa%20b.png");
});

test("diagrams are known by their language, or without one by their first line", () => {
  const diagrams = [
    ["x", "mermaid"],
    ["x", "pie"],
    ["\n graph TD", ""],
    ["stateDiagram-v2", ""],
  ] as const;
  const others = [
    ["graphql {", ""],
    ["graph TD", "text"],
    ["x", "Mermaid"],
  ] as const;
  for (const [text, language] of diagrams) expect(isMermaidCode(text, language), text).toBe(true);
  for (const [text, language] of others) expect(isMermaidCode(text, language), text).toBe(false);
  expect(sanitizeMermaidSource("graph TD\n| --- | --- |\nA -->|yes| B\n")).toBe("graph TD\nA -->|yes| B");
});
