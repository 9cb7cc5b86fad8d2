/* Stands in for the browser server until a browser tool is called. Its arguments are that server's own. */

import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { type Introduction, serveUntilNeeded } from "./stand-in.ts";

const serverArguments = process.argv.slice(2);
// The build writes it beside this program.
const introductionFile = path.join(path.dirname(fileURLToPath(import.meta.url)), "browser-introduction.json");
const introduction = JSON.parse(readFileSync(introductionFile, "utf8")) as Introduction;

serveUntilNeeded(introduction, { input: process.stdin, output: process.stdout }, () => {
  const server = spawn(process.execPath, serverArguments, { stdio: ["pipe", "pipe", "inherit"] });
  server.once("close", (code) => process.exit(code ?? 1));
  // Its end is told by "close".
  server.stdin.on("error", () => undefined);
  return { input: server.stdout, output: server.stdin };
});
