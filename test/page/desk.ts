import { rmSync } from "node:fs";
import path from "node:path";
import type { Locator, Page } from "playwright-core";
import { writeFileAtomic } from "../../src/main/base/index.ts";
import { type ApplicationFolders, type RunningApplication, startApplication } from "../bench/application.ts";
import type { ScriptedGateway } from "../bench/gateway.ts";

const scriptOf = (folders: ApplicationFolders) => path.join(folders.root, "shell-script.json");

/** Starts the application with answers and disturbances that `script` changes while it runs. */
export async function startDesk(
  gateway: ScriptedGateway,
  folders: ApplicationFolders,
  moreEnv: Record<string, string> = {},
): Promise<RunningApplication> {
  const env = { ...moreEnv, TOVIX_SHELL_SCRIPT: scriptOf(folders) };
  return startApplication({ gatewayUrl: gateway.url, folders, env });
}

interface ShellScript {
  dialogs?: { folder?: string[][]; open?: string[][]; save?: string[] };
  channels?: Record<string, { delayMs?: number; refuse?: string }>;
}

/** What dialogs answer and which channels are slow or refuse, from now on; without any, all is as usual. */
export function script(folders: ApplicationFolders, next?: ShellScript): void {
  // Every request reads the file, so it must never be there by half.
  if (next) writeFileAtomic(scriptOf(folders), JSON.stringify(next));
  else rmSync(scriptOf(folders), { force: true });
}

export const rowOf = (page: Page, title: string): Locator =>
  page.locator(".session-item").filter({ hasText: title });

/** Makes a conversation as people do, gives it a title, and waits until they can write in it. */
export async function beginConversation(page: Page, title: string): Promise<void> {
  const open = ".session-messages.is-active";
  const earlier = await page.evaluate(
    (selector) => document.querySelector<HTMLElement>(selector)?.dataset.sessionId,
    open,
  );
  // Else an empty one would be opened again, to which tests go back.
  const drafts = await page.evaluate(() => {
    const ids = [...document.querySelectorAll<HTMLElement>(".session-item")].map(
      (row) => row.dataset.sessionId,
    );
    const free = ids.map((id) => `tovix.draft.${id}`).filter((key) => !localStorage.getItem(key));
    for (const key of free) localStorage.setItem(key, '{"text":"Later"}');
    return free;
  });
  await page.locator("#newChatBtn").click();
  // The one before may have the same title.
  await page.locator(`${open}:not([data-session-id="${earlier}"])`).waitFor({ state: "attached" });
  await page.evaluate((keys) => {
    for (const key of keys) localStorage.removeItem(key);
  }, drafts);
  await page.locator("#promptInput:focus").waitFor();
  // A banner may cover it.
  await page.locator("#projectTitle").dispatchEvent("click");
  await page.keyboard.type(title);
  await page.keyboard.press("Enter");
  await page.locator("#projectTitle").filter({ hasText: title }).waitFor();
  await page.locator("#promptInput").focus();
}

/** Drops files from the desktop into the middle of the window. */
export async function dropFiles(page: Page, ...files: string[]): Promise<void> {
  const { width, height } = await page.evaluate(() => ({ width: innerWidth, height: innerHeight }));
  const browser = await page.context().newCDPSession(page);
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    const data = { items: [], files, dragOperationsMask: 1 };
    // It comes in at the edge, so the element under it has just changed when it is let go.
    const x = type === "drop" ? width / 2 : 10;
    await browser.send("Input.dispatchDragEvent", { type, x, y: height / 2, data });
  }
  await browser.detach();
}

/** Loads the page anew, and waits until it shows what is stored. */
export async function reload(page: Page): Promise<void> {
  await page.reload();
  await page.locator("html[data-ready]").waitFor();
}

/** Lets the page begin anew in another language. */
export async function speak(app: RunningApplication, locale: string): Promise<void> {
  await app.client("setLocale", locale);
  await app.page.evaluate((id) => localStorage.setItem("tovix.lastLocale", id), locale);
  await reload(app.page);
}
