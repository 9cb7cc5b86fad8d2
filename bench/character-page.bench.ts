import type { Page } from "playwright-core";
import { removeFolders, startApplication } from "../test/bench/application.ts";
import { type Figure, rounded } from "./figures.ts";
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
        const canonical = { name: `Keeper ${index}`, description, tags: ["sea", "night", `no. ${index}`] };
        const created = await globalThis.assistantClient.characterWorlds.createCharacter({ canonical });
        if (!created.ok) throw new Error(created.error);
      }
    }, CHARACTERS);
    const first = await openLibrary(app.page);
    await app.page.keyboard.press("Escape");
    const again = await openLibrary(app.page);
    return rounded([
      { name: `first opening, ${CHARACTERS} cards shown, ms (goal: under 500)`, value: first.cards },
      { name: "first opening, with their descriptions and tags, ms", value: first.texts },
      { name: "opened again, with descriptions and tags, ms (goal: under 500)", value: again.texts },
    ]);
  } finally {
    await app.stop();
    removeFolders(app.folders);
  }
}

/** From the click to the end of the first frame that shows them. */
async function openLibrary(page: Page): Promise<{ cards: number; texts: number }> {
  await page.locator("#sessionRoleBanner").click();
  await page.locator("[data-character-official-id]").first().waitFor();
  return page.locator("#characterManageBtn").evaluate(async (button: HTMLElement, count) => {
    const from = performance.now();
    const untilShown = async (selector: string) => {
      do {
        if (performance.now() - from > 20_000) throw new Error("The characters were not listed.");
        await new Promise(requestAnimationFrame);
      } while (document.querySelectorAll(selector).length < count);
      await new Promise((resolve) => setTimeout(resolve));
      return performance.now() - from;
    };
    button.click();
    return {
      cards: await untilShown(".library-card"),
      texts: await untilShown(".library-card .library-tag"),
    };
  }, CHARACTERS);
}
