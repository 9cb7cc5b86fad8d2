/*
 * These tests run the agreements on real files in a folder made anew for each test: a workspace
 * `clone/app`, its parent `clone`, and the answers in `data` beside them. Each review and each
 * answer builds its own `WorkspaceAgreements`, so whatever one call knows of an earlier one has
 * passed through the answers file.
 */
import { mkdirSync, readdirSync, writeFileSync } from "node:fs";
import path from "node:path";
import { beforeEach, expect, it } from "vitest";
import { folderForTest } from "../../../shared/testing/folders.ts";
import { WorkspaceAgreements } from "./index.ts";

let root = "";
const put = (name: string, text: string) => {
  const file = path.join(root, name);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
};
const review = () => agreements().review(path.join(root, "clone/app"));
const agreements = () => new WorkspaceAgreements(path.join(root, "data/answers.json"));

beforeEach(() => {
  root = folderForTest();
  put("clone/app/config.json", '{ "port": 80 }');
});

it("finds what the engine would run, also past a .git folder that is none", () => {
  expect(review().state).toBe("clean");
  mkdirSync(path.join(root, "clone/app/.git"));
  const files = [
    put("clone/app/opencode.json", "{}"),
    put("clone/app/.opencode/config.json", '{ "plugin": ["./x.js"] }'),
    put("clone/app/.opencode/plugins/a.ts", ""),
    put("clone/config.json", '{ "\\u0070lugin" /**/ : ["./x.js"] }'),
    put("clone/.opencode/plugin/b.js", ""),
  ];
  // The list must match in length and order: the workspace's own files come before its parent's.
  // `clone/app/config.json` holds only a port and is left out, while `clone/config.json` counts
  // although an escape and a comment disguise its `plugin` key from a plain text search.
  expect(review()).toMatchObject({ state: "unanswered", files });
});

// The settings name a folder, its `package.json` leads to `lib/main.js`, and that imports `../run`
// without an extension. Only the settings stand in `files`, so a change of `run.ts` shows in the
// digests alone.
it("keeps the answer until a file changes, be it one that a plug-in only loads", () => {
  const settings = put("clone/app/opencode.jsonc", '{ "plugin": ["./tools/plug"] } // ours');
  put("clone/app/tools/plug/package.json", '{ "main": "lib/main.js" }');
  put("clone/app/tools/plug/lib/main.js", 'import { run } from "../run";');
  put("clone/app/tools/plug/run.ts", "export const run = 1;");
  agreements().answer(review(), true);
  expect(review()).toMatchObject({ state: "agreed", files: [settings] });

  const shown = review();
  put("clone/app/tools/plug/run.ts", "export const run = 2;");
  expect(review().state).toBe("unanswered");
  // The answer is for what the user was asked about, not for what the folder holds by now.
  agreements().answer(shown, true);
  // `shown` carries the digest of `run = 1`, and the file now says `run = 2`, so the stored yes
  // doesn't match.
  expect(review().state).toBe("unanswered");
  agreements().answer(review(), false);
  expect(review().state).toBe("refused");
});

it("asks again when its answers can't be read, and keeps the damaged file", () => {
  put("clone/app/opencode.json", "{}");
  agreements().answer(review(), true);
  put("data/answers.json", '{ "half');
  expect(review().state).toBe("unanswered");
  agreements().answer(review(), true);
  expect(review().state).toBe("agreed");
  // One is the new answers file, the other the damaged one.
  expect(readdirSync(path.join(root, "data"))).toHaveLength(2);
});
