/*
 * Drives the plug-in's hooks as the engine would, mostly around real ripgrep runs in throwaway
 * folders. The usual path is: the `before` hook rewrites the call's arguments in place, ripgrep
 * runs with what they now say, and the `after` hook gets the output and puts the arguments back.
 * Both hooks need the very same `args` object, since the plug-in remembers a call by that object.
 * Where only the handling of a result matters, the tests skip ripgrep and hand the `after` hook a
 * text laid out by hand.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { open } from "node:fs/promises";
import path from "node:path";
import { rgPath } from "@vscode/ripgrep";
import { expect, onTestFinished, test, vi } from "vitest";
import { folderForTest } from "../../shared/testing/folders.ts";
import { EveryFilePlugin } from "./index.ts";

// With `spy` the real functions go on working and only their calls are recorded, which lets the
// test of the long log count how often `open` runs.
vi.mock("node:fs/promises", { spy: true });

/** As a Mac may store it. */
const KOREAN = "合同/한글.docx".normalize("NFD");

// Each row holds the pattern, the text of `.ignore` and the names expected in sorted order. In the
// last row `*` may only take our work folder away: a pattern that takes names would open `合同/`
// again. That is why `.env` is missing there too, as ripgrep passes hidden files over unless a
// pattern takes them.
test.each([
  ["*", "", [".env", "إدارة.txt", KOREAN]],
  ["**/*", "", [".env", "إدارة.txt", KOREAN]],
  ["**/*.docx", "", [KOREAN]],
  ["**/*ادارة*", "", ["إدارة.txt"]],
  ["**/한글*", "", [KOREAN]],
  [`**/${path.basename(KOREAN)}`, "", [KOREAN]],
  ["*", "合同/", ["إدارة.txt"]],
])("the search for %j, where %j is kept from searches, finds %j", async (pattern, ignored, found) => {
  const cwd = folderForTest();
  if (ignored) writeFileSync(path.join(cwd, ".ignore"), ignored);
  for (const file of [".env", "إدارة.txt", KOREAN, ".tovix-work/version-vault.git/HEAD"]) {
    mkdirSync(path.dirname(path.join(cwd, file)), { recursive: true });
    writeFileSync(path.join(cwd, file), "");
  }
  // The plug-in takes nothing but `directory` from its input, so the rest is left out and the type
  // silenced.
  const plugin = await EveryFilePlugin({ directory: cwd } as never);
  // One object serves as both parameters of the hook, which reads `tool` from the first and `args`
  // from the second.
  const call = { tool: "glob", sessionID: "s", callID: "c", args: { pattern } };
  await plugin["tool.execute.before"]?.(call, call);
  // As the engine starts it.
  const search = ["--no-config", "--files", `--glob=${call.args.pattern}`, "--glob=!**/.git/**", "."];
  // ripgrep exits with 1 when it lists no file, and `execFileSync` throws then, so an empty result
  // fails here and not at the comparison.
  const files = execFileSync(rgPath, search, { cwd, encoding: "utf8" }).trim().split("\n");
  // Drops the leading `./` and evens out the separators, so that the sorted names are the same on
  // Windows.
  expect(files.map((file) => file.replace(/^\.[\\/]/, "").replaceAll("\\", "/")).sort()).toEqual(found);
  await plugin["tool.execute.after"]?.(call, { title: "", output: "", metadata: {} });
  expect(call.args.pattern).toBe(pattern);
});

test("a search in one file finds nothing in its neighbours", async () => {
  const cwd = folderForTest();
  // The second name is full of glob signs and has to be taken literally: it becomes `/a [[]1]
  // [{]b[}].ts`. The last two share a base name, so only the leading `/` keeps a search in `b.ts`
  // out of `sub/b.ts`.
  const names = [".env", "a [1] {b}.ts", "b.ts", "sub/b.ts"];
  for (const name of names) {
    mkdirSync(path.dirname(path.join(cwd, name)), { recursive: true });
    writeFileSync(path.join(cwd, name), "port");
  }
  const plugin = await EveryFilePlugin({ directory: cwd } as never);
  for (const name of names) {
    const args = { pattern: "port", path: name, include: "*" };
    const call = { tool: "grep", sessionID: "s", callID: "c", args };
    await plugin["tool.execute.before"]?.(call, call);
    const search = ["--no-config", "--hidden", "-l", `--glob=${args.include}`, "port", "."];
    // `args.path` is by now the folder of the file, since the `before` hook has moved the name
    // into `include`. A neighbour that matched would add a second line to `found` and spoil the
    // resolved path.
    const found = execFileSync(rgPath, search, { cwd: args.path, encoding: "utf8" }).trim();
    expect(path.resolve(args.path, found)).toBe(path.join(cwd, name));
    await plugin["tool.execute.after"]?.(call, { title: "", output: "", metadata: {} });
    expect(args).toEqual({ pattern: "port", path: name, include: "*" });
  }
});

test("a search in the copy of a private file finds something in the conversation to which that was attached", async () => {
  const cwd = folderForTest();
  vi.stubEnv("TOVIX_USER_DATA_DIR", cwd);
  onTestFinished(() => void vi.unstubAllEnvs());
  const copy = path.join(cwd, "document-query-index", "texts", "copy.md");
  writeFileSync(path.join(cwd, ".ignore"), "# private\npay.txt\n");
  // Ties the copy to its private original and to conversation `s`, which is neither of the two
  // asked about below.
  const files = [{ copy, originals: [path.join(cwd, "pay.txt")], sessionId: "s" }];
  writeFileSync(path.join(cwd, "copied-files.json"), JSON.stringify({ files }));
  const plugin = await EveryFilePlugin({ directory: cwd } as never);
  // The messages have to go through first: the plug-in keeps the user's texts by session and reads
  // them again when a result arrives. In `own` the user's text names the path of the copy, so the
  // match stays; in `other` it does not, and the match is dropped.
  const isShownAfter = async (sessionID: string, text: string) => {
    const messages = [{ info: { role: "user", sessionID }, parts: [{ type: "text", text }] }];
    await plugin["experimental.chat.messages.transform"]?.({}, { messages } as never);
    const result = { title: "", metadata: {}, output: `Found 1 matches\n${copy}:\n  Line 1: 4200` };
    await plugin["tool.execute.after"]?.({ tool: "grep", sessionID, callID: "c", args: {} }, result);
    return result.output.includes("4200");
  };
  expect(await isShownAfter("own", `The rest goes on at line 9 of ${copy}.`)).toBe(true);
  expect(await isShownAfter("other", "What do they earn?")).toBe(false);
});

test("a search in files of certain names shows nothing of those that the user keeps private", async () => {
  const cwd = folderForTest();
  mkdirSync(path.join(cwd, "Weber"));
  writeFileSync(path.join(cwd, ".ignore"), "# private\npay.txt\nWeber\n");
  const plugin = await EveryFilePlugin({ directory: cwd } as never);
  // As the engine lays it out.
  const found = (...names: string[]) =>
    names.map((name) => `${path.join(cwd, name)}:\n  Line 1: of ${name}:\n`).join("\n");
  // No `before` hook has seen these arguments, so nothing is searched or restored, and what
  // changes in the output comes from leaving private files out.
  const shown = async (tool: string, output: string, args = {}) => {
    const result = { title: "", metadata: {}, output };
    await plugin["tool.execute.after"]?.({ tool, sessionID: "s", callID: "c", args }, result);
    return result.output;
  };
  // One file is private by its own name and one through its folder, so the count has to fall from
  // 4 to 2. The matched lines end in a colon just as the path lines do, so a colon at the end
  // cannot be what marks a path.
  const output = `Found 4 matches\n${found("a.txt", "pay.txt", "Weber/b.txt", "c.txt")}`;
  expect(await shown("grep", output)).toMatch(
    /^Found 2 matches\n.*a\.txt:\n.*\n\n.*c\.txt:\n.*\n\n\[Tovix: .* left out\. .*\]$/,
  );
  // Whoever searches for a guess learns nothing, be it right or wrong.
  const isRight = [`Found 1 matches\n${found("pay.txt")}`, path.join(cwd, "Weber", "b.txt")] as const;
  const isWrong = "No files found";
  // A result that held private matches only must read exactly like one without matches, notice
  // included; any difference would tell that the guess was right.
  expect(await shown("grep", isRight[0])).toBe(await shown("grep", isWrong));
  expect(await shown("glob", isRight[1])).toBe(await shown("glob", isWrong));
  expect(await shown("grep", isWrong)).toMatch(/^No files found\n\n\[Tovix: .* left out\. .*\]$/);
  mkdirSync(path.join(cwd, "bills"));
  // The notice depends on the folder that was searched, not on what was removed: `bills` holds
  // nothing private, so the text stays untouched.
  expect(await shown("grep", isWrong, { path: "bills" })).toBe(isWrong);
  // An index of earlier, or of a folder around it, still holds it.
  const matches = ["a.txt", "Weber/b.txt"].map((name) => ({
    sourcePath: path.join(cwd, name),
    excerpt: "words",
  }));
  // Our own tool answers with JSON inside `content` and has no `output`. The notice therefore
  // becomes the field `leftOut`, and the text can still be parsed.
  const indexed = { content: [{ type: "text", text: JSON.stringify({ ok: true, matches }) }] };
  const tool = "tovix_file_intelligence_query_index";
  await plugin["tool.execute.after"]?.({ tool, sessionID: "s", callID: "c", args: {} }, indexed as never);
  expect(JSON.parse(indexed.content[0]?.text ?? "")).toEqual({
    ok: true,
    matches: matches.slice(0, 1),
    leftOut: expect.stringContaining("left out"),
  });
});

test("the names of private files stand neither among those that a pattern finds nor in their folder", async () => {
  const cwd = folderForTest();
  mkdirSync(path.join(cwd, "clients"));
  writeFileSync(path.join(cwd, ".ignore"), "# private\nclients/Weber\nclients/pay.txt\n");
  const plugin = await EveryFilePlugin({ directory: cwd } as never);
  const shown = async (tool: string, lines: readonly string[]) => {
    const result = { title: "", metadata: {}, output: lines.join("\n") };
    await plugin["tool.execute.after"]?.({ tool, sessionID: "s", callID: "c", args: {} }, result);
    return result.output.split("\n");
  };
  const note = ["", expect.stringMatching(/private is left out/)];
  // The first path is open; the others are private, one through its folder and one by itself.
  const [open = "", ...closed] = ["a.txt", "Weber/1.txt", "pay.txt"].map((name) =>
    path.join(cwd, "clients", name),
  );
  expect(await shown("glob", [open, ...closed])).toEqual([open, ...note]);
  // As the engine lays it out.
  const frame = [`<path>${cwd}/clients</path>`, "<type>directory</type>", "<entries>"];
  // A listing gives bare names, which mean something only together with the folder in `<path>`.
  // The frame around them has to survive.
  expect(await shown("read", [...frame, "a.txt", "Weber/", "pay.txt", "</entries>"])).toEqual([
    ...[...frame, "a.txt", "</entries>"],
    ...note,
  ]);
  // This is the content of a file, not a listing, so a line that happens to spell a private path
  // is left alone and no notice is added.
  const text = ["<path>a.txt</path>", "<type>file</type>", "clients/pay.txt"];
  expect(await shown("read", text)).toEqual(text);
});

test("a search finds what stands in texts of other encodings, and does not fail on them", async () => {
  // Puts the folder of the packaged ripgrep first, so that a search started by its bare name gets
  // this one.
  vi.stubEnv("PATH", path.dirname(rgPath) + path.delimiter + process.env.PATH);
  onTestFinished(() => void vi.unstubAllEnvs());
  const cwd = folderForTest();
  const texts = {
    "hours.csv": "\xb9\xa4\xba\xc5\n000352,\xcd\xf5\xce\xb0\n000353\r\n",
    "sizes.txt": "Gr\xf6\xdfe 000352\n",
    "utf8.csv": Buffer.from("000352,王伟,Größe\n").toString("latin1"),
    "wages.xlsx": "PK\x00000352,王伟",
  };
  // `latin1` writes each character as one byte, so the escapes above reach the disk as they stand.
  // The UTF-8 text was turned into such characters first for the same reason.
  for (const [name, text] of Object.entries(texts)) writeFileSync(path.join(cwd, name), text, "latin1");
  const plugin = await EveryFilePlugin({ directory: cwd } as never);
  const find = async (pattern: string, include?: string) => {
    const args = { pattern, ...(include && { include }) };
    const call = { tool: "grep", sessionID: "s", callID: "c", args };
    await plugin["tool.execute.before"]?.(call, call);
    const globs = include ? [`--glob=${include}`] : [];
    const search = ["--no-config", "--json", "--hidden", ...globs, "--", args.pattern, "."];
    // `spawnSync` does not throw when ripgrep exits with 1 for want of matches. With `--json` a
    // summary record is printed even then, so there is something to parse.
    const records = spawnSync(rgPath, search, { cwd, encoding: "utf8" }).stdout.trim().split("\n");
    const matches = records.map((record) => JSON.parse(record)).filter(({ type }) => type === "match");
    // The engine throws for a line that comes as bytes.
    const lines = matches.map(({ data }) => {
      expect(data.lines.text).toBeTypeOf("string");
      return `${path.resolve(cwd, data.path.text)}:\n  Line ${data.line_number}: ${data.lines.text}`;
    });
    const output =
      lines.length > 0 ? [`Found ${lines.length} matches`, ...lines].join("\n") : "No files found";
    const result = { title: args.pattern, metadata: {}, output };
    await plugin["tool.execute.after"]?.(call, result);
    // The title was made from the rewritten pattern, so it has to be put back as well as the
    // argument.
    expect([result.title, args.pattern]).toEqual([pattern, pattern]);
    return result.output
      .replaceAll(cwd + path.sep, "")
      .split("\n")
      .filter(Boolean);
  };
  const inHours = ["hours.csv:", "  Line 2: 000352,王伟"];
  const inUtf8 = ["utf8.csv:", "  Line 1: 000352,王伟,Größe"];
  // ripgrep finds the UTF-8 text alone; the decoded match is added after it, and the count in the
  // first line rises from 1 to 2.
  expect(await find("王伟")).toEqual(["Found 2 matches", ...inUtf8, ...inHours]);
  expect((await find("000352|x")).sort()).toEqual(
    ["Found 3 matches", ...inUtf8, ...inHours, "sizes.txt:", "  Line 1: Größe 000352"].sort(),
  );
  // This line ends in `\r\n`, yet `$` has to match before the `\r`. It must be counted once and
  // shown without that sign.
  expect(await find("^00035\\d$", "*.csv")).toEqual(["Found 1 matches", "hours.csv:", "  Line 3: 000353"]);
  // The workbook can't be searched as text, so it is counted in a note when nothing is found. With
  // `*.csv` it is outside the search, and the note has to stay away.
  expect(await find("李四")).toEqual(["No files found", expect.stringContaining("PDFs here (1)")]);
  expect(await find("李四", "*.csv")).toEqual(["No files found"]);
});

// A plain spelling finds the marked one and the other way round, but a class such as `[أ]` is
// taken at its word and finds one line only. `Garcia$` finds nothing, because the wider spelling
// must keep the anchor and that line goes on after the name.
test.each([
  ["ابو احمد", ["أبو أحمد 055", "ابو احمد 056"]],
  ["أُبو\\s+أحمد", ["أبو أحمد 055", "ابو احمد 056"]],
  ["[أ]حمد", ["أبو أحمد 055"]],
  ["José", ["José", "Jose"]],
  ["Garcia|Strasse", ["García, Straße 4"]],
  ["0661", ["هاتف ٠٦٦١"]],
  ["한글".normalize("NFD"), ["한글".normalize("NFD")]],
  ["Garcia$", []],
])("the search for %j finds %j, however people write it", async (pattern, found) => {
  vi.stubEnv("PATH", path.dirname(rgPath) + path.delimiter + process.env.PATH);
  onTestFinished(() => void vi.unstubAllEnvs());
  const cwd = folderForTest();
  const lines = [
    "أبو أحمد 055",
    "ابو احمد 056",
    "José",
    "Jose",
    "García, Straße 4",
    "هاتف ٠٦٦١",
    "한글".normalize("NFD"),
  ];
  writeFileSync(path.join(cwd, "drivers.txt"), lines.join("\n"));
  const plugin = await EveryFilePlugin({ directory: cwd } as never);
  const call = { tool: "grep", sessionID: "s", callID: "c", args: { pattern } };
  await plugin["tool.execute.before"]?.(call, call);
  const search = ["--no-config", "--no-filename", "--", call.args.pattern, "."];
  const byEngine = spawnSync(rgPath, search, { cwd, encoding: "utf8" }).stdout.trim();
  // An empty output has to become the engine's own sentence, since the plug-in tries its widest
  // spellings only on exactly that text.
  const result = { title: "", metadata: {}, output: byEngine || "No files found" };
  await plugin["tool.execute.after"]?.(call, result);
  // Comparing the ends accepts bare lines from ripgrep as well as those that the plug-in lays out
  // with a line number in front.
  expect(lines.filter((line) => result.output.split("\n").some((shown) => shown.endsWith(line)))).toEqual(
    found,
  );
});

test("a search finds something in every file, however long the lines are, and our scratch files only where it is sent there", async () => {
  vi.stubEnv("PATH", path.dirname(rgPath) + path.delimiter + process.env.PATH);
  onTestFinished(() => void vi.unstubAllEnvs());
  const cwd = folderForTest();
  // The line in `many.txt` has only 12,000 bytes, but a JSON record lists every hit in it, and
  // 4000 of them pass the limit checked below. In the saved page 180,000 bytes stand before the
  // first hit, so an excerpt from the start of the line would miss it. `.git/HEAD` makes this a
  // repository, in which ripgrep heeds `.gitignore`.
  const files = {
    "costs.txt": "漫展 40\n",
    "many.txt": "漫".repeat(4000),
    "saved page.html": `<p>\n${"<i>é</i>".repeat(20_000)}<b>漫展 "99"</b>${"<i>漫展</i>".repeat(20_000)}\n</p>`,
    ".gitignore": "",
    ".git/HEAD": "",
    ".tovix-work/.gitignore": "*\n",
    ".tovix-work/version-vault.git/description": "漫展\n",
    ".tovix-work/1a2b3c/ledger.json": `[${'["漫展",7],'.repeat(20_000)}0]`,
  };
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(cwd, name)), { recursive: true });
    writeFileSync(path.join(cwd, name), text);
  }
  const plugin = await EveryFilePlugin({ directory: cwd } as never);
  const find = async (given: { pattern: string; path?: string; include?: string }) => {
    const args = { ...given };
    const call = { tool: "grep", sessionID: "s", callID: "c", args };
    await plugin["tool.execute.before"]?.(call, call);
    const globs = [...(args.include ? [`--glob=${args.include}`] : []), "--glob=!**/.git/**"];
    const search = ["--no-config", "--json", "--hidden", "--no-messages", ...globs, "--", args.pattern, "."];
    // Without the larger buffer, overlong records could end ripgrep early and hide what this test
    // looks for.
    const options = { cwd: path.resolve(cwd, args.path ?? "."), maxBuffer: 1e9 };
    const records = spawnSync(rgPath, search, options).stdout.toString().split("\n");
    // The engine fails as a whole for a longer one.
    for (const record of records) expect(Buffer.byteLength(record)).toBeLessThanOrEqual(65_536);
    const names = records.flatMap((record) =>
      record.includes('"type":"match"') ? [path.resolve(options.cwd, JSON.parse(record).data.path.text)] : [],
    );
    const output =
      names.length > 0
        ? `Found ${names.length} matches\n${names.join(":\n  Line 1: \n")}:`
        : "No files found";
    const result = { title: "", output, metadata: {} };
    await plugin["tool.execute.after"]?.(call, result);
    // The hook had added an `include` that was not given; it has to be gone again, not just
    // overwritten.
    expect(args).toEqual(given);
    return result.output.replaceAll(cwd + path.sep, "");
  };
  const everywhere = await find({ pattern: "漫展" });
  expect(everywhere).toMatch(/^Found 2 matches\n/);
  expect(everywhere).toContain("costs.txt:\n  Line 1: 漫展 40");
  expect(everywhere).toMatch(/saved page\.html:\n {2}Line 2: \[Tovix: .*\] ….*<b>漫展 "99"<\/b>.*…/);
  expect(everywhere.length).toBeLessThan(2000);
  expect(await find({ pattern: "漫", include: "*.txt" })).toContain("many.txt");
  // `.gitignore` names everything in the work folder, yet the ledger is found once the search is
  // sent there. The saved versions hold the word too and still stay out.
  expect(await find({ pattern: "漫展", path: ".tovix-work" })).toMatch(
    /^Found 1 matches\n.*ledger\.json:\n {2}Line 1: .*漫展/,
  );
});

test("a search in a log with a very long line does not open it anew for each of its thousands of matches", async () => {
  vi.stubEnv("PATH", path.dirname(rgPath) + path.delimiter + process.env.PATH);
  onTestFinished(() => void vi.unstubAllEnvs());
  const cwd = folderForTest();
  // One line of 20,000 characters and 5000 short ones make 5001 lines that match.
  writeFileSync(path.join(cwd, "server.log"), `${"GET ".repeat(5000)}\n${"GET /\n".repeat(5000)}`);
  const plugin = await EveryFilePlugin({ directory: cwd } as never);
  const call = { tool: "grep", sessionID: "s", callID: "c", args: { pattern: "GET" } };
  // Forgets the calls that earlier tests have made, which would count against the limit below.
  vi.mocked(open).mockClear();
  await plugin["tool.execute.before"]?.(call, call);
  const result = { title: "", output: "No files found", metadata: {} };
  await plugin["tool.execute.after"]?.(call, result);
  expect(result.output).toMatch(/^Found 100 matches.*\n.*server\.log:\n {2}Line 1: \[Tovix: .*GET GET/);
  // At most one opening for each of the 100 matches shown, where one for each matching line would
  // be 5001.
  expect(vi.mocked(open).mock.calls.length).toBeLessThanOrEqual(100);
});

test("a search for the end of a line finds it in texts from Windows, and one for their line ends does too", async () => {
  const cwd = folderForTest();
  writeFileSync(path.join(cwd, "gazetteer.txt"), "卷9\r\n卷99\r\n");
  const plugin = await EveryFilePlugin({ directory: cwd } as never);
  const found = async (pattern: string) => {
    const call = { tool: "grep", sessionID: "s", callID: "c", args: { pattern } };
    await plugin["tool.execute.before"]?.(call, call);
    const search = ["--no-config", "--count", "--no-filename", "--", call.args.pattern, "."];
    return spawnSync(rgPath, search, { cwd, encoding: "utf8" }).stdout.trim();
  };
  // To ripgrep `$` stands after the `\r`, so `9$` as written would find nothing here. The second
  // pattern shows that the last alternative gets the wider line end too, the third that a `\r`
  // which is asked for is not demanded twice.
  expect([await found("^卷9$"), await found("x|9$"), await found("9\\r$")]).toEqual(["1", "2", "2"]);
});

test("a text in another encoding is read as it was written, with its long lines cut where the engine cuts them", async () => {
  const cwd = folderForTest();
  // The last line has 2500 signs of two bytes each, more than the 2000 that are shown of a line.
  const notes = Buffer.concat([
    Buffer.from("12\xd4\xc2\r\nplain\r\n", "latin1"),
    Buffer.from("\xcd\xf5".repeat(2500), "latin1"),
  ]);
  writeFileSync(path.join(cwd, "notes.txt"), notes);
  // A replacement sign that really stands in a UTF-8 file looks like a failed decoding, so only
  // the bytes can tell that this output must stay as it is.
  writeFileSync(path.join(cwd, "utf8.txt"), "a lost sign: \ufffd");
  const plugin = await EveryFilePlugin({ directory: cwd } as never);
  const read = async (filePath: string, output: string) => {
    const result = { title: "", metadata: {}, output };
    await plugin["tool.execute.after"]?.(
      { tool: "read", sessionID: "s", callID: "c", args: { filePath } },
      result,
    );
    return result.output;
  };
  // As the engine lays it out.
  const [first, , long = ""] = notes.toString("utf8").split("\r\n");
  const cut = "... (line truncated to 2000 chars)";
  // Read as UTF-8, each byte of the long line becomes a sign of its own, so these 2000 stand for
  // only 1000 real ones. The line has to be taken anew from the file and cut at 2000 decoded
  // signs.
  const given = `<content>\n1: ${first}\n2: plain\n3: ${long.slice(0, 2000)}${cut}\n</content>`;
  expect(await read("notes.txt", given)).toMatch(
    `<content>\n1: 12月\n2: plain\n3: ${"王".repeat(2000)}${cut}\n</content>\n\n[Tovix: this file is no UTF-8 but gb18030`,
  );
  expect(await read("utf8.txt", "1: a lost sign: \ufffd")).toBe("1: a lost sign: \ufffd");
  // Node.js decodes this one without its quotation marks, so the note leads to a program that keeps them, there and back.
  const caption = Buffer.from("\x93It\x92s caf\xe9\x94 \x96 \x805", "latin1");
  writeFileSync(path.join(cwd, "caption.txt"), caption);
  const shown = await read("caption.txt", `1: ${caption.toString("utf8")}`);
  expect(shown).toMatch(/^1: “It’s café” – €5\n/);
  // Takes both commands out of the note itself, so that what the model is told to run is what gets
  // run here.
  const [there = "", back = ""] = [...shown.matchAll(/`(iconv .*?)`/g)].map(([, command]) => command);
  expect(execFileSync("sh", ["-c", `${there} caption.txt`], { cwd, encoding: "utf8" })).toBe(
    "“It’s café” – €5",
  );
  // Without an `encoding` the result is a buffer, so the way there and back is compared byte for
  // byte.
  expect(execFileSync("sh", ["-c", `${there} caption.txt | ${back}`], { cwd })).toEqual(caption);
});
