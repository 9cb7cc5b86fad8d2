import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { startApplication, removeFolders, makeFolders } from "./bench/application.ts";
import { startGateway } from "./bench/gateway.ts";
const shot = async (n: string) => app.page.screenshot({ path: `/tmp/shots/ans/${n}.png` });
const gateway = await startGateway();
const folders = makeFolders();
let app = await startApplication({ gatewayUrl: gateway.url, folders });
const errors: string[] = [];
const watch = () => {
app.page.on("console", (m) => (m.type() === "error" || m.type()==="warning") && errors.push(m.text()));
app.page.on("pageerror", (e) => errors.push(String(e)));
};
watch();
await app.page.setViewportSize({ width: 1440, height: 900 });
const ws = path.join(folders.home, "Tovix Workbench");
console.log("ws", ws);
mkdirSync(ws, { recursive: true });
writeFileSync(path.join(ws, "letter.txt"), Buffer.from("Gr\xfc\xdfe aus K\xf6ln\nzweite Zeile\n", "latin1"));
writeFileSync(path.join(ws, "plan.md"), "# Plan\n\none\ntwo\nthree\n");
const done = () => app.page.locator("#interruptBtn").waitFor({ state: "hidden", timeout: 30000 });
const allowAll = async (until: string) => {
  for (let i = 0; i < 60; i++) {
    if (await app.page.getByText(until).count()) return;
    const b = app.page.getByRole("button", { name: "Allow once" }).first();
    if (await b.count() && await b.isVisible()) { await shot(`perm-${until.slice(0,4)}-${i}`); await b.click().catch(() => {}); }
    await new Promise((r) => setTimeout(r, 250));
  }
  console.log("not seen", until);
};
gateway.reply(
  [{ text: "I will change both." }, { tool: "read", input: { filePath: path.join(ws, "plan.md") } }, { tool: "read", input: { filePath: path.join(ws, "letter.txt") } }],
  [{ tool: "edit", input: { filePath: path.join(ws, "plan.md"), oldString: "two", newString: "zwei" } }, { tool: "write", input: { filePath: path.join(ws, "new.md"), content: "# New\n\nline\n" } },{ tool: "write", input: { filePath: path.join(ws, "letter.txt"), content: "Alles neu\n" } }],
  "All three files are changed.",
);
await app.say("Change my files.");
await allowAll("All three files are changed.");
await done();
await shot("files-1");
console.log(JSON.stringify(gateway.turns().at(-1)?.body.messages.filter((m) => m.role === "tool").map((m) => String(m.content).slice(0, 200)), null, 1));
console.log("plan", readFileSync(path.join(ws, "plan.md"), "utf8"));
for (const f of await app.page.locator(".assistant-turn-article summary, .assistant-turn-article [aria-expanded]").all()) console.log(await f.innerText(), await f.getAttribute("aria-expanded"), await f.getAttribute("class"));
console.log(await app.page.locator(".assistant-turn-article").last().evaluate((e) => e.outerHTML.slice(0, 9000)));
console.log(errors.slice(0, 20).join("\n"), "\nturns", gateway.turns().length);
console.log(app.output().split("\n").slice(-15).join("\n"));
await app.stop(); await gateway.stop(); removeFolders(folders);
process.exit(0);
