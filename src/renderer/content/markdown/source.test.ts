/*
 * Pins down, with small inputs and exact results, how text is kept apart from code, which
 * addresses pass, and what counts as a diagram. The functions are called directly, without a page,
 * and no test leaves state for another.
 */
import { expect, test } from "vitest";
import { mapPlainSegments } from "../../base/index.ts";
import {
  localFilePathFromUrl,
  localMediaUrlFromPath,
  resolveRelativeLocalPath,
  sanitizeUrl,
} from "./addresses.ts";
import { isMermaidCode, sanitizeMermaidSource } from "./mermaid-detect.ts";

test("only text outside of code is changed", () => {
  // Three backticks do not close a fence of four, and a blank line ends the search for a closing
  // backtick, so both letters around it change.
  const source = "a `a ``a` a\n\n````\na\n```\na\n````\n`a\n\na` ``a`` a";
  expect(mapPlainSegments(source, (text) => text)).toBe(source);
  expect(mapPlainSegments(source, (text) => text.replaceAll("a", "b"))).toBe(
    "b `a ``a` b\n\n````\na\n```\na\n````\n`b\n\nb` ``a`` b",
  );
});

test("addresses are accepted by what they can do", () => {
  const accepted = ["https://a.b", "mailto:a@b.c", "/tmp/a.pdf", "#part", "file:///tmp/a.pdf", "C:\\a.pdf"];
  const refused = ["", "javascript:alert(1)", "guide.md", "vbscript:x", "data:text/html,x", "file://host/a"];
  for (const address of accepted) expect(sanitizeUrl(address, "link"), address).toBe(address);
  for (const address of refused) expect(sanitizeUrl(address, "link"), address).toBeNull();
  expect(sanitizeUrl("data:image/png;base64,AA", "image")).not.toBeNull();
  // Browsers read a backslash here as a slash, so the third address names a host too.
  for (const address of ["//host/share/x.png", "file://host/share/x.png", "/\\host\\x.png", "a/b.png"])
    expect(localFilePathFromUrl(address), address).toBeNull();
});

test("local images are looked for beside their document", () => {
  const base = "/docs/guide/readme.md";
  expect(resolveRelativeLocalPath("./img/a.png", base)).toBe("/docs/guide/img/a.png");
  // Two steps up reach the root from /docs/guide, and the third has no effect.
  expect(resolveRelativeLocalPath("../../../x.png", base)).toBe("/x.png");
  expect(resolveRelativeLocalPath("a b.png", "file:///C:/my%20docs/b.md")).toBe("C:/my docs/a b.png");
  expect(resolveRelativeLocalPath("a.png", "")).toBeNull();
  expect(localMediaUrlFromPath("/tmp/50 %#.png")).toBe("app-file://media/%2Ftmp%2F50%20%25%23.png");
  // The address is decoded before it is encoded, or %20 would become %2520.
  expect(localMediaUrlFromPath("file:///C:/a%20b.png")).toBe("app-file://media/C%3A%2Fa%20b.png");
});

test("diagrams are known by their language, or without one by their first line", () => {
  const diagrams = [
    ["x", "mermaid"],
    ["x", "pie"],
    ["\n graph TD", ""],
    ["stateDiagram-v2", ""],
  ] as const;
  // A word character after "graph" rules out the first, and a given language overrides the text in
  // the second.
  const others = [
    ["graphql {", ""],
    ["graph TD", "text"],
    ["x", "Mermaid"],
  ] as const;
  for (const [text, language] of diagrams) expect(isMermaidCode(text, language), text).toBe(true);
  for (const [text, language] of others) expect(isMermaidCode(text, language), text).toBe(false);
  // The edge label survives because only lines that begin and end with a pipe can be dropped.
  expect(sanitizeMermaidSource("graph TD\n| --- | --- |\nA -->|yes| B\n")).toBe("graph TD\nA -->|yes| B");
});
