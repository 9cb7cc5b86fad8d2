import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { startApplication, removeFolders, makeFolders } from "./bench/application.ts";
import { startGateway } from "./bench/gateway.ts";
const gateway = await startGateway();
const folders = makeFolders();
let app = await startApplication({ gatewayUrl: gateway.url, folders });
await app.stop();
const ws = path.join(folders.home, "Tovix Workbench");
execFileSync("git", ["init", "-q"], { cwd: ws });
writeFileSync(path.join(ws, "a.txt"), "old\n");
execFileSync("git", ["add", "."], { cwd: ws });
// The identity is given for this one commit, so git needs none configured on the machine.
execFileSync("git", ["-c", "user.name=x", "-c", "user.email=x@x", "commit", "-qm", "x"], { cwd: ws });
app = await startApplication({ gatewayUrl: gateway.url, folders });
const { page } = app;
gateway.reply("Hello.");
await app.say("hi");
await page.getByText("Hello.").waitFor();
await page.locator("#interruptBtn").waitFor({ state: "hidden" });

for (const n of [2, 3]) {
  // The edits form a chain: the first turns "old" into "new2", the second looks for "new2" and
  // leaves "new3".
  gateway.reply([{ tool: "write", input: { filePath: path.join(ws, `made${n}.txt`), content: "made by agent\n" } }, { tool: "edit", input: { filePath: path.join(ws, "a.txt"), oldString: n === 2 ? "old" : "new2", newString: `new${n}` } }], `I wrote made${n}.txt.`);
  await app.say(`write a file ${n}`);
  await page.getByText(`I wrote made${n}.txt.`).waitFor();
  await page.locator("#interruptBtn").waitFor({ state: "hidden" });
  await page.waitForTimeout(500);
}
writeFileSync(path.join(ws, "made3.txt"), "my own words");
writeFileSync(path.join(ws, "a.txt"), "my own words too");
const look = () => [2, 3].map((n) => existsSync(path.join(ws, `made${n}.txt`)) && readFileSync(path.join(ws, `made${n}.txt`), "utf8")).concat(readFileSync(path.join(ws, "a.txt"), "utf8"));
console.log(look());
// `nth` counts from 0, so this is the second rewind button in the page.
await page.locator(".assistant-rewind-btn").nth(1).click();
await page.locator(".confirm-dialog-confirm").click();
await page.getByText("I wrote made2.txt.").waitFor({ state: "detached" });
await page.waitForTimeout(1000);
console.log(look());
await app.stop(); await gateway.stop(); removeFolders(folders);
process.exit(0);
