/*
 * Runs the hook installer against a real settings file in a temporary folder, and then the command
 * it wrote in a real shell. Both tests share the same paths, and each writes its own settings
 * first.
 */
import { execSync } from "node:child_process";
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { expect, it } from "vitest";
import { folderForFile } from "../../shared/testing/folders.ts";
import { ensureVerificationHooks } from "./verification-hook.ts";

/**
 * The shell would expand these parts inside double quotes, so the script is found only if the path
 * is escaped.
 */
const folder = folderForFile("hook $(exit) `exit`-");
const paths = {
  settingsPath: path.join(folder, "settings.json"),
  nodePath: process.execPath,
  scriptPath: path.join(folder, "verify-edit.js"),
};
// Without an existing script the installer returns false before it reads any settings, and the
// second test would prove nothing.
writeFileSync(paths.scriptPath, "console.log('ran')");

it("replaces only its own entry, once, by a command that runs nothing but the script", () => {
  const own = { matcher: "Read" };
  writeFileSync(
    paths.settingsPath,
    JSON.stringify({ env: { A: "1" }, hooks: { PostToolUse: ["old/verify-edit.js", own] } }),
  );
  // The second call finds its entry already as wanted and writes nothing.
  expect([ensureVerificationHooks(paths), ensureVerificationHooks(paths)]).toEqual([true, false]);
  const { env, hooks } = JSON.parse(readFileSync(paths.settingsPath, "utf8"));
  expect([env, hooks.PostToolUse.slice(1)]).toEqual([{ A: "1" }, [own]]);
  expect(String(execSync(hooks.PostToolUse[0].hooks[0].command))).toBe("ran\n");
});

it("leaves settings alone that it cannot read", () => {
  writeFileSync(paths.settingsPath, '{ "env": ');
  expect(ensureVerificationHooks(paths)).toBe(false);
  expect(readFileSync(paths.settingsPath, "utf8")).toBe('{ "env": ');
});
