/*
 * Runs slash commands from their files to the finished prompt. The first test writes its files
 * step by step and depends on that order: the shipped commands are checked before any others
 * exist. The later tests hand text straight to the filler and the parser, without files.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { folderForFile } from "../../shared/testing/folders.ts";
import { setLocale } from "../preferences/index.ts";
import { applyArgs, expandCommand, loadCommands, parseTemplate } from "./commands.ts";

const root = folderForFile();
const workspace = path.join(root, "work");
const put = (name: string, text: string) => {
  mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
  writeFileSync(path.join(root, name), text);
};

// Must run before the first load, which looks up the user's commands under this folder.
beforeAll(() => vi.stubEnv("TOVIX_USER_DATA_DIR", path.join(root, "data")));
afterAll(() => {
  vi.unstubAllEnvs();
});

it("collects commands, the nearest folder winning", () => {
  const shipped = [
    "compare",
    "explain",
    "minutes",
    "proofread",
    "review",
    "summarize",
    "test-fix",
    "translate",
  ];
  expect(loadCommands().map(({ name }) => name)).toEqual(shipped);
  setLocale("ar");
  const inArabic = loadCommands();
  expect(inArabic.filter(({ description }) => /^\p{Script=Arabic}/u.test(description))).toHaveLength(8);
  expect(inArabic.filter(({ template }) => template.split("$ARGUMENTS").length === 2)).toHaveLength(8);
  setLocale("en");
  // Commands are keyed in lower case, so `Review` replaces the shipped `review` but keeps its own
  // spelling.
  put("data/commands/Review.md", "Mine: $ARGUMENTS");
  put("data/commands/explain.md", "Mine");
  put(
    "work/.opencode/commands/explain.md",
    "---\r\nDescription: 'Explain it'\r\nargument-hint: <x>\r\n---\r\nOurs",
  );
  put("work/.claude/commands/git/commit.md", "Commit $1");
  // Starting with a digit, holding a space and holding a dot each break the rule for names.
  for (const name of ["2fast", "my command", "a.b"]) put(`work/.claude/commands/${name}.md`, "No");
  put("work/.opencode/command/empty.md", "---\ndescription: x\n---\n");
  put("work/.claude/commands/git/deep/er.md", "No");
  // A link is not listed as a regular file, even when it leads to one, so it yields no command.
  symlinkSync(path.join(root, "data/commands/Review.md"), path.join(workspace, ".claude/commands/link.md"));

  const commands = loadCommands(workspace);
  const ours = commands.filter(({ name, source }) => source !== "bundled" || !shipped.includes(name));
  expect(ours.map(({ name }) => name)).toEqual(["explain", "git:commit", "Review"]);
  expect(ours[0]).toEqual({
    name: "explain",
    source: "project",
    description: "Explain it",
    argHint: "<x>",
    template: "Ours",
  });
  // The line break separates words: `$1` takes `fix`, and `typo` has no placeholder to fill.
  expect(expandCommand(" /GIT:commit fix\ntypo ", commands)).toEqual({
    name: "git:commit",
    prompt: "Commit fix",
  });
  expect(expandCommand("/review", commands)?.prompt).toBe("Mine: ");
  for (const text of ["/nosuch x", "hello /review", "/ review"])
    expect(expandCommand(text, commands)).toBeNull();
});

// `$10` reads as `$1` and a zero, and `$3` without a third word becomes empty. `$&` stays as typed
// because a function supplies the replacement.
it.each([
  ["$1|$2|$3|$10|$ARGUMENTS", "'auth flow' login", "auth flow|login||auth flow0|'auth flow' login"],
  [
    "Explain $ARGUMENTS and $@",
    "why $5 was $@ charged $& $$",
    "Explain why $5 was $@ charged $& $$ and why $5 was $@ charged $& $$",
  ],
  ["$ARGUMENTS_2 $0", "x", "$ARGUMENTS_2 $0"],
])("fills %j with %j", (template, args, prompt) => {
  expect(applyArgs(template, args)).toBe(prompt);
});

it("takes a file without a closed head as all body", () => {
  expect(parseTemplate("---\ndescription: x\nbody").template).toBe("---\ndescription: x\nbody");
  expect(parseTemplate("Just text")).toEqual({ description: "", argHint: "", template: "Just text" });
});
