/*
 * Creates 400 characters through the page's own client and times how the library shows them, on
 * the first opening and on the second. A third opening and a search are then watched for their
 * longest task. Each opening starts from the popover that holds the library's button, so Escape
 * and openPopover stand between two openings. The clock runs inside the page, which keeps the
 * traffic between test and browser out of the figures.
 */
import type { Page } from "playwright-core";
import { removeFolders, startApplication } from "../test/bench/application.ts";
import { type Figure, rounded } from "./figures.ts";
import { tasksDuring } from "./page-tasks.ts";
import { untilEngineRests } from "./workbench.ts";

const CHARACTERS = 400;

/** How long the library takes to show a large collection of the user's own characters. */
export async function run(): Promise<Figure[]> {
  const app = await startApplication();
  try {
    await untilEngineRests(app);
    await app.page.evaluate(async (count) => {
      for (let index = 0; index < count; index++) {
        const description = "Keeps the lighthouse and knows every ship. ".repeat(50);
        // The third tag differs from character to character, while the first two are shared by
        // all.
        const canonical = { name: `Keeper ${index}`, description, tags: ["sea", "night", `no. ${index}`] };
        const created = await globalThis.assistantClient.characterWorlds.createCharacter({ canonical });
        if (!created.ok) throw new Error(created.error);
      }
    }, CHARACTERS);
    await openPopover(app.page);
    const first = await showLibrary(app.page);
    await app.page.keyboard.press("Escape");
    await openPopover(app.page);
    const again = await showLibrary(app.page);
    await app.page.keyboard.press("Escape");
    await openPopover(app.page);
    const opening = await tasksDuring(app.page, () => showLibrary(app.page));
    // The library of the third opening is left open, so that the keys go to its search.
    const typing = await tasksDuring(app.page, () => app.page.keyboard.type("keeper 12", { delay: 100 }));
    return rounded([
      { name: "first opening, first screen of cards, ms", value: first.screen },
      { name: `first opening, ${CHARACTERS} cards shown, ms (goal: under 500)`, value: first.cards },
      { name: "first opening, with their descriptions and tags, ms", value: first.texts },
      { name: "opened again, with descriptions and tags, ms (goal: under 500)", value: again.texts },
      { name: "longest task of an opening, ms of processor time", value: opening.longest },
      { name: "longest task of a search, ms of processor time", value: typing.longest },
    ]);
  } finally {
    await app.stop();
    removeFolders(app.folders);
  }
}

async function openPopover(page: Page): Promise<void> {
  await page.locator("#sessionRoleBanner").click();
  await page.locator("[data-character-official-id]").first().waitFor();
}

/** From the click to the end of the first frame that shows the characters. */
function showLibrary(page: Page): Promise<Record<"screen" | "cards" | "texts", number>> {
  // The function runs in the page, where CHARACTERS does not exist, so the count is passed in as
  // an argument.
  return page.locator("#characterManageBtn").evaluate(async (button: HTMLElement, count) => {
    const from = performance.now();
    const untilShown = async (selector: string, wanted: number) => {
      do {
        // The limit counts from the click and is shared by all three waits.
        if (performance.now() - from > 20_000) throw new Error("The characters were not listed.");
        await new Promise(requestAnimationFrame);
      } while (document.querySelectorAll(selector).length < wanted);
      // Frame callbacks run before the frame is painted; a timer set there fires after it, so the
      // time includes the painting.
      await new Promise((resolve) => setTimeout(resolve));
      return performance.now() - from;
    };
    button.click();
    // The waits run one after another on the same clock, so no later figure is smaller than an
    // earlier one. Only first tags are counted: with three tags to a card, 134 cards would already
    // give more than 400.
    return {
      screen: await untilShown(".library-card", 1),
      cards: await untilShown(".library-card", count),
      texts: await untilShown(".library-card .library-tag:first-child", count),
    };
  }, CHARACTERS);
}
