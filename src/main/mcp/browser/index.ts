/*
 * Stands in for the browser server until a browser tool is called, and starts one for each conversation. Its arguments
 * are that server's own, after "--other-release" when the build does not know that server's tools.
 */

import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import type { Introduction } from "../first-call.ts";
import { offlineArguments } from "./offline.ts";
import { serveUntilNeeded } from "./stand-in.ts";

const isOtherRelease = process.argv[2] === "--other-release";
const serverArguments = process.argv.slice(isOtherRelease ? 3 : 2);
// The build writes it beside this program.
const introductionFile = path.join(path.dirname(fileURLToPath(import.meta.url)), "browser-introduction.json");
const { "tools/list": tools = {}, ...greeting } = JSON.parse(
  readFileSync(introductionFile, "utf8"),
) as Introduction;
const introduction = isOtherRelease ? greeting : { ...greeting, "tools/list": tools };

serveUntilNeeded(introduction, { input: process.stdin, output: process.stdout }, (isOffline) => {
  const server = spawn(process.execPath, isOffline ? offlineArguments(serverArguments) : serverArguments, {
    stdio: ["pipe", "pipe", "inherit"],
  });
  // Its end is told by that of its output.
  server.on("error", (error) => console.error(error));
  server.stdin.on("error", () => undefined);
  return { input: server.stdout, output: server.stdin };
});
