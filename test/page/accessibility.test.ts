/*
 * Brings the surfaces of the application on screen one after another and lets axe look for broken
 * accessibility rules, once for each pair of language and theme. The setup starts one application
 * and leaves four conversations and a character in it, which the surfaces find again by title or
 * name. All looks share this application, so a surface must leave that data as it was and be
 * closed before the next one opens. Violations are collected softly, so one run reports them for
 * every surface it reaches.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import axe from "axe-core";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { appRoutes } from "../../src/local-service/index.ts";
import { packShippedApps } from "../../src/main/workspace/index.ts";
import { makeFolders, type RunningApplication, removeFolders } from "../bench/application.ts";
import { type ScriptedGateway, startGateway } from "../bench/gateway.ts";
import { startService } from "../bench/service.ts";
import { beginConversation, dropFiles, reload, rowOf, speak, startDesk } from "./desk.ts";

const inRoot = (file: string) => path.join(import.meta.dirname, "../..", file);
const folders = makeFolders();
const settings = path.join(folders.userData, "tovix-config", "settings.json");
const notes = path.join(folders.root, "notes.txt");
const WAIT = { timeout: 60_000 };
/**
 * Filled in by beforeAll. If the start fails half-way, some stay undefined, hence the optional
 * calls in afterAll.
 */
let gateway: ScriptedGateway;
let service: Awaited<ReturnType<typeof startService>>;
let app: RunningApplication;

/**
 * Bound to the active conversation, so a match in the messages of another one cannot satisfy a
 * wait.
 */
const shown = (page: Page, selector: string) =>
  page.locator(`.session-messages.is-active ${selector}`).first();

async function open(page: Page, title: string, selector: string): Promise<void> {
  await rowOf(page, title).click();
  await shown(page, selector).waitFor(WAIT);
}

/**
 * The selector names something on the page that was asked for, so the check does not begin while
 * that page is still missing.
 */
async function openSettings(page: Page, pageId: string, selector: string): Promise<void> {
  await page.locator("#settingsBtn").click();
  await page.locator(`nav [data-settings-page=${pageId}]`).click();
  await page.locator(selector).first().waitFor(WAIT);
}

async function openLibrary(page: Page): Promise<void> {
  await page.locator("#sessionRoleBanner").click();
  await page.locator("#characterManageBtn").click();
  await page.locator(".library-card").first().waitFor(WAIT);
}

/**
 * Works on the character that beforeAll creates. The action only opens its surface: archiving
 * stops at the question, because later rows and looks need Ada again.
 */
async function openOwnCharacter(page: Page, action: string, selector: string): Promise<void> {
  await openLibrary(page);
  await page.locator(".library-card", { hasText: "Ada" }).click();
  await page.locator(`[data-library-action=${action}]`).click();
  await page.locator(selector).first().waitFor(WAIT);
}

/**
 * The links to diagnostics and feedback are reached from the help page, so that page has to be on
 * screen first.
 */
async function openHelp(page: Page, tab: string, selector: string): Promise<void> {
  await openSettings(page, "help", "#settingsAboutVersion");
  await page.locator(`[data-settings-link=${tab}]`).click();
  await page.locator(selector).waitFor(WAIT);
}

/** Each row brings one surface on screen, in a page in which nothing is open. A new surface is one more row. */
const SURFACES: Record<string, (page: Page) => Promise<unknown>> = {
  "an empty conversation": (page) => open(page, "Empty", ".workbench-empty-example"),
  "an answer with its work and files": async (page) => {
    await open(page, "Answered", "table");
    // The work is folded away under the answer, and opening it puts its content before the checks
    // as well.
    await shown(page, ".assistant-process-group > summary").click();
  },
  "a failed turn": (page) => open(page, "Failed", ".assistant-turn-ending"),
  "a card that asks": (page) => open(page, "Asking", ".assistant-prompt-card"),
  "the menu of a conversation": (page) => rowOf(page, "Answered").click({ button: "right" }),
  "the question before a deletion": async (page) => {
    await rowOf(page, "Answered").click({ button: "right" });
    // This entry only raises the question. Nothing confirms it, so "Answered" is still there for
    // the rows and looks that follow.
    await page.locator(".menu-item-danger").click();
    await page.locator("[role=alertdialog]").waitFor();
  },
  "the prompt for a title": (page) => page.locator("#projectTitle").click(),
  "the workspace switcher": (page) => page.locator("#workspaceSwitcherBtn").click(),
  "the versions of a workspace": async (page) => {
    await page.locator(".workspace-version-entry").first().click();
    await page.locator(".workspace-version-status-detail:not(:empty)").waitFor();
  },
  "the find bar": (page) => page.keyboard.press("Control+f"),
  "the file dialog in an empty folder": async (page) => {
    await page.locator("#attachBtn").click();
    // A new folder for each look, so it is certain to be empty.
    await page.locator(".shell-dialog #path").fill(mkdtempSync(path.join(folders.root, "empty-")));
    await page.keyboard.press("Enter");
    await page.locator(".shell-dialog .empty").waitFor();
  },
  "the scheduled tasks": async (page) => {
    await page.locator("#scheduledTaskBtn").click();
    await page.locator("[data-scheduled-example=weekly]").click();
    await page.locator("#scheduledTaskPreview").waitFor(WAIT);
  },
  "the model picker": (page) => page.locator("#modelSelectionBtn").click(),
  "the skills of a conversation": async (page) => {
    await page.locator("#sessionSkillsBtn").click();
    await page.locator("#sessionSkillsPopover .skills-tree-row").first().waitFor(WAIT);
  },
  "the choice of a role": async (page) => {
    await page.locator("#sessionRoleBanner").click();
    await page.locator("#characterList :is([role=group], p)").first().waitFor(WAIT);
  },
  "the library with an official character's detail": async (page) => {
    await openLibrary(page);
    await page.locator("[data-entity-id^=official]").first().click();
    await page.locator(".library-section").first().waitFor(WAIT);
  },
  "the question before a character is archived": (page) =>
    openOwnCharacter(page, "archive", ".library-confirm"),
  "the form of a character": (page) => openOwnCharacter(page, "edit", "[data-field]"),
  "the history of a character": (page) => openOwnCharacter(page, "history", ".library-revision"),
  "the task centre": (page) => page.locator("#taskCenterToggle").click(),
  "the skills page": (page) => openSettings(page, "skills", "#skillsList"),
  "the apps page": (page) => openSettings(page, "apps", "#workspaceAppsList button"),
  "the usage page": (page) => openSettings(page, "usage", "#usageHistoryBody"),
  "the account menu": (page) => page.locator("#accountMenuBtn").click(),
  "the general settings with an open list": async (page) => {
    // The button has to be there before it can open its list; the list then stays open on top of
    // the settings for the check.
    await openSettings(page, "general", "#themeModeSelectCustomButton");
    await page.locator("#themeModeSelectCustomButton").click();
  },
  "the Model page with every form and a fault": async (page) => {
    await openSettings(page, "model", "#modelAdvancedBlock");
    // Both blocks are folded, so each is opened by its summary to bring the forms inside into the
    // check.
    await page.locator("#modelAdvancedBlock > summary").click();
    await page.locator("#modelApiOverrideBlock > summary").click();
    await page.locator("#modelCatalogAddBtn").click();
  },
  "the settings of permissions": (page) => openSettings(page, "permission", "#permissionModeSelect"),
  "the settings of programs": (page) => openSettings(page, "runtime", "#runtimePackList"),
  "the settings of web search": (page) => openSettings(page, "search", "#searchProviderSelect"),
  "the settings of media": (page) => openSettings(page, "media", ".media-sources"),
  "the Connectors page": (page) => openSettings(page, "connectors", "#connectorAccountsList"),
  "the logins of web sites": async (page) => {
    await openSettings(page, "connectors", "#connectorAccountsList");
    await page.locator("[data-settings-link=webLogins]").click();
    await page.locator("#webCredentialsList").waitFor(WAIT);
  },
  "the page for pairing a phone": (page) => openSettings(page, "mobile", "#mobilePairStartBtn"),
  "the Memory page": (page) => openSettings(page, "memory", "#memoryLearnedList"),
  "the form for signing in": (page) => openSettings(page, "account", "#accountPhoneInput"),
  "the page about the application": (page) => openSettings(page, "help", "#settingsAboutVersion"),
  "the diagnostics page": (page) => openHelp(page, "diagnostics", "#supportDiagnosticsRunBtn"),
  "the form for feedback": (page) => openHelp(page, "feedback", "#feedbackCategoryCustomButton"),
  "the notice that no model is set up": async (page) => {
    // Kept as bytes, so that exactly the same file can be put back.
    const sound = readFileSync(settings);
    writeFileSync(settings, "{}");
    await reload(page);
    // The settings return whether the notice appears or the wait for it fails, since the next look
    // needs a model again. The page is not loaded anew before the check, so the notice is still on
    // screen then.
    await open(page, "Empty", ".setup-notice").finally(() => writeFileSync(settings, sound));
  },
};

/** Between them, every language and both themes. */
const LOOKS = [
  ["en", "light"],
  ["zh-CN", "dark"],
  ["ar", "light"],
] as const;

beforeAll(async () => {
  writeFileSync(notes, "Water them.");
  // The order matters: the desk needs the address of the gateway and the environment that the
  // service hands out.
  gateway = await startGateway();
  service = await startService({
    routes: appRoutes(() =>
      packShippedApps(inRoot("resources/workspace-apps"), inRoot("dist/skill-scripts")),
    ),
  });
  app = await startDesk(gateway, folders, service.env);
  const { page } = app;
  // Each conversation gets a dropped file and the same message; the reply queued just before the
  // call decides how it ends. The selector is what shows that this end has been reached.
  const converse = async (title: string, end: string) => {
    await beginConversation(page, title);
    await dropFiles(page, notes);
    await app.say("Please see to this.");
    await shown(page, end).waitFor(WAIT);
  };
  // Gets no message, so the rows that open it find the examples of an empty conversation.
  await beginConversation(page, "Empty");
  // This function is sent to the page and runs there, so it can use the page's globals but no
  // variable of this module.
  const createCharacter = () =>
    globalThis.assistantClient.characterWorlds.createCharacter({
      canonical: { name: "Ada", tags: ["maths"] },
    });
  // The service switches characters on just after the window has opened.
  await vi.waitUntil(async () => (await page.evaluate(createCharacter)).ok, WAIT);
  // The turn takes two answers: first both files are written in one step, then the closing text
  // comes. Its Markdown table is what the wait for "table" below relies on.
  gateway.reply(
    [
      { tool: "write", input: { filePath: "plan.md", content: "# Plan\n\nRoses in the south." } },
      { tool: "write", input: { filePath: "costs.csv", content: "Roses,12" } },
    ],
    "Here it is.\n\n| Plant | Cost |\n|---|--:|\n| Rose | 12 |",
  );
  await converse("Answered", ".is-sealed table");
  gateway.reply([{ status: 401, message: "Incorrect API key provided" }]);
  await converse("Failed", ".assistant-turn-ending");
  // The command needs permission, and nobody answers the card. The turn therefore stays open and
  // the card can be shown in each look.
  gateway.reply([{ tool: "bash", input: { command: "rm -rf drafts", description: "Remove" } }]);
  await converse("Asking", ".assistant-prompt-card");
});
afterAll(async () => {
  // The application goes first, as it uses the other two, and the folders go last, when nothing
  // should be writing to them any more.
  await app?.stop();
  await gateway?.stop();
  await service?.stop();
  removeFolders(folders);
});

/** The rules that are broken, each with the elements that break it. */
async function violationsOf(page: Page): Promise<string[]> {
  // Loading the page drops its globals, so axe is put in again after each reload and reused in
  // between.
  if (!(await page.evaluate(() => "axe" in globalThis))) await page.evaluate(axe.source);
  // The tags choose the rules of WCAG 2.0 and 2.1 at levels A and AA. The rule about labels is
  // switched on by name in addition.
  const { violations } = await page.evaluate(() =>
    (globalThis as unknown as { axe: typeof axe }).axe.run({
      runOnly: ["wcag2a", "wcag2aa", "wcag21a", "wcag21aa"],
      // Naming every element that passes takes longer than the checks.
      resultTypes: ["violations"],
      rules: { "label-content-name-mismatch": { enabled: true } },
    }),
  );
  // A rule broken by two elements gives two entries, each with the rule and the selector of one
  // element, so a failure shows where to look.
  return violations.flatMap(({ id, nodes }) => nodes.map(({ target }) => `${id}: ${target.join(" ")}`));
}

/** By Escape, which costs far less than loading the page anew. */
async function closeAll(page: Page): Promise<void> {
  // Several signs of something open: elements made inert beside a modal surface, popovers, dialogs
  // and the find bar. Hidden matches do not count, or the poll might never reach zero.
  const opened = page
    .locator("body > [inert], :popover-open, dialog[open], .conversation-find-bar")
    .filter({ visible: true });
  // Escape is pressed only while something is open, and the count is taken again afterwards.
  // Polling repeats this, so layers that need a press each close one after another.
  const closeOne = async () => {
    if ((await opened.count()) > 0) await page.keyboard.press("Escape");
    return opened.count();
  };
  await expect.poll(closeOne).toBe(0);
}

test.each(LOOKS)(
  "no surface breaks a rule of accessibility in %s, %s",
  async (locale, colorScheme) => {
    const { page } = app;
    await page.setViewportSize({ width: 1024, height: 640 });
    // What is still fading in has too little contrast.
    await page.emulateMedia({ colorScheme, reducedMotion: "reduce" });
    // Loads the page anew in the language, which also clears away whatever the look before left on
    // screen.
    await speak(app, locale);
    for (const [surface, show] of Object.entries(SURFACES)) {
      await show(page);
      // A soft failure is noted under the name of the surface and the loop goes on; a surface that
      // cannot be shown at all throws and ends the look.
      expect.soft(await violationsOf(page), surface).toEqual([]);
      await closeAll(page);
    }
  },
  240_000,
);
