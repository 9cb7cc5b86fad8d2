/*
 * Runs the minimap in a real page and checks clicks, keys, hovering, dragging and the absence of a
 * rail in a short conversation. Before each test the page is loaded anew with a panel 600 px high
 * and ten drawn questions of 500 px, while the rail is told of twenty. These fixed sizes make
 * every expected scroll position computable. Many checks poll, because the active rib is only
 * updated in a later animation frame.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type PageBench, startPageBench } from "../../base/testing/bench.ts";

type Minimap = typeof import("./index.ts");

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({ entry: "conversation/view/testing/entry.ts" });
}, 60_000);
// `bench` is still undefined if starting it failed.
afterAll(() => bench?.stop());
/** Twenty questions of 500 px, of which the first ten are not loaded. */
beforeEach(async () => {
  const messages = Array.from({ length: 10 }, (_, index) => {
    // The drawn ones are t10 to t19, the latest of the twenty, as the minimap expects of a partly
    // loaded conversation.
    const turn = `data-turn-id="t${index + 10}"`;
    return `<article class="runtime-user-message" ${turn} style="block-size: 500px; margin: 0"></article>`;
  });
  await bench.load(`<div class="session-messages-stack" style="block-size: 600px">
    <div class="session-messages is-active"><div class="messages" style="padding: 0">${messages.join("")}</div></div>
  </div>`);
  await update(20);
  // Twenty questions and the rib for the end.
  await expect.poll(() => ribs().count()).toBe(21);
});

/**
 * The callback runs inside the page and cannot see this module's variables, so the count goes in
 * as an argument and the jumps are kept on the page's global object.
 */
const update = (count: number) =>
  bench.page.evaluate((length) => {
    const { updateMinimap } = globalThis.base as unknown as Minimap;
    const items = Array.from({ length }, (_, index) => ({
      role: "user",
      turnId: `t${index}`,
      label: `Question ${index}`,
    }));
    const page = globalThis as { jumps?: string[] };
    page.jumps = [];
    const jumpToTurn = (turnId: string) => void page.jumps?.push(turnId);
    updateMinimap(document.querySelector<HTMLElement>(".session-messages"), { items, jumpToTurn });
  }, count);
const ribs = () => bench.page.locator(".conversation-minimap-rib");
const active = () => bench.page.locator(".conversation-minimap-rib.is-active").getAttribute("aria-label");
const scrollTop = () =>
  bench.page.locator(".session-messages").evaluate((panel) => Math.round(panel.scrollTop));
const preview = () => bench.page.locator(".conversation-minimap-preview");

test("ribs lead to questions, those that are not loaded included", async () => {
  await ribs().nth(14).click();
  // t14 is the fifth drawn question and starts at 2000; the jump stops 12 px above it.
  await expect.poll(scrollTop).toBe(4 * 500 - 12);
  await expect.poll(active).toBe("Question 14");
  await ribs().nth(3).click();
  // t3 is not on the page, so the rib can only pass its id to the callback.
  expect(await bench.page.evaluate(() => (globalThis as { jumps?: string[] }).jumps)).toEqual(["t3"]);
  await ribs().last().click();
  // 5000 px of content less the 600 visible: the furthest the panel scrolls.
  await expect.poll(scrollTop).toBe(10 * 500 - 600);

  // By keyboard the rail is one stop.
  await ribs().last().focus();
  for (let press = 0; press < 3; press += 1) await bench.page.keyboard.press("ArrowUp");
  expect(await preview().innerText()).toBe("Question 17");
  await bench.page.keyboard.press("Enter");
  // t17 is the eighth drawn: 7 * 500 - 12.
  await expect.poll(scrollTop).toBe(3488);
});

test("the pointer swells the ribs near it, and a drag scrubs without a jump at its end", async () => {
  const { mouse } = bench.page;
  const middle = async (index: number) => {
    const box = await ribs().nth(index).boundingBox();
    return { x: (box?.x ?? 0) + (box?.width ?? 0) - 5, y: (box?.y ?? 0) + (box?.height ?? 0) / 2 };
  };
  const [start, end] = [await middle(4), await middle(10)];
  await mouse.move(start.x, start.y);
  await expect.poll(() => preview().innerText()).toBe("Question 4");
  const width = (index: number) =>
    ribs()
      .nth(index)
      .evaluate((rib) => rib.style.getPropertyValue("--rib-w"));
  // The rib under the pointer is widened, while one eight places away has no width set.
  expect([await width(4), await width(12)]).toEqual(["60px", ""]);
  await mouse.down();
  await mouse.move(end.x, end.y, { steps: 4 });
  await mouse.up();
  // Rib 10 lies halfway along ribs 0 to 20, and 2200 is half of the 4400 px the panel can scroll.
  expect(await scrollTop()).toBe(2200);
  await bench.settle();
  // Had the release counted as a click on rib 10, the panel would have gone to 0, as the last step
  // shows.
  expect(await scrollTop()).toBe(2200);
  await mouse.wheel(0, -200);
  await expect.poll(scrollTop).toBe(2000);
  await ribs().nth(10).click();
  await expect.poll(scrollTop).toBe(0);
});

test("a short conversation has no rail", async () => {
  // Two questions and the end make three entries, below the minimum of four, so the rail drawn
  // during setup has to go.
  await update(2);
  await expect.poll(() => bench.page.locator(".conversation-minimap").count()).toBe(0);
});
