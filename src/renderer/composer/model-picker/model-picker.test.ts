/*
 * Runs the composer in a real page and checks how the model picker, its saves and the sending of
 * messages work together. Before each test the page is loaded anew with a main process that lists
 * two models, and the picker is opened. Saves hang until a test calls answerSaves, so a test
 * decides what happens while one is on its way. The checks read the labels on the page and the
 * calls that reached the main process.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import type { ModelSelection } from "../../../shared/channels/index.ts";
import { type PageBench, pageRunner, startPageBench } from "../../base/testing/bench.ts";

type Entry = typeof import("../testing/entry.ts");

const BODY = `<div id="dropOverlay" hidden></div><button id="interruptBtn" hidden></button>
  <button id="newChatBtn" hidden></button><div style="block-size: 500px"></div>
  <form id="composer" class="composer">
    <div id="promptSuggestions" hidden></div><div id="messageQueueArea" hidden></div>
    <div id="filePreviewArea" hidden></div><textarea id="promptInput"></textarea>
    <div class="composer-toolbar">
      <button id="attachBtn" type="button"></button><select id="sessionPermissionModeSelect"></select>
      <button id="modelSelectionBtn" type="button" class="btn" hidden></button><button id="sendBtn"></button>
    </div>
    <div id="modelSelectionPopover" hidden></div>
  </form>`;

declare global {
  /** Answers the saves that wait. */
  var answerSaves: (ok: boolean) => void;
}

let bench: PageBench;
const inPage = pageRunner<Entry>(() => bench);
const at = (selector: string) => bench.page.locator(selector);
const textOf = (selector: string) => expect.poll(() => at(selector).innerText());
const saves = async () => (await bench.calls("setModelSelection")).map(([selection]) => selection);
/**
 * The fifth argument of sendMessage carries the model choice, or is null when the message goes
 * without one.
 */
const sentWith = async () => (await bench.calls("sendMessage")).map((values) => values[4]);

async function say(): Promise<void> {
  await at("#promptInput").fill("Hello");
  await at("#promptInput").press("Enter");
}

beforeAll(async () => {
  bench = await startPageBench({ entry: "composer/testing/entry.ts" });
}, 60_000);
afterAll(() => bench?.stop());
beforeEach(async () => {
  await bench.load(BODY);
  await inPage((base) => {
    const models = ["quick", "deep"].map((id) => ({ id, label: id.toUpperCase(), modelID: `${id}-1` }));
    const selection = { mode: "auto", autoPoolMode: "recommended", autoModelIds: ["quick", "deep"] };
    const waiting: ((ok: boolean) => void)[] = [];
    globalThis.answerSaves = (ok) => {
      // Emptying the list first means that each save is answered once, and that later saves wait
      // for a call of their own.
      for (const answer of waiting.splice(0)) answer(ok);
    };
    // The stored manual model is in no list, so a switch to manual has to fall back to the first
    // model, quick.
    base.main.answers.listModelSelection = () => ({
      ok: true,
      models,
      selection: { ...selection, manualModelId: "gone" },
    });
    // A successful answer hands back the selection it was given, as if it had been stored
    // unchanged.
    base.main.answers.setModelSelection = (given: ModelSelection) =>
      new Promise((resolve) => waiting.push((ok) => resolve({ ok, models, selection: given })));
    return base.startComposer();
  });
  await at("#modelSelectionBtn").click();
});

test("a message waits for the choice to be stored, and carries it", async () => {
  await at("#modelSelectionModeManual").click();
  await textOf("#modelSelectionLabel").toBe("QUICK");
  await inPage(() => answerSaves(true));
  await at("input[value=deep]").click();
  await say();
  await bench.settle();
  // The save of deep is still open here, so the message must be held back; it may leave only after
  // the next answer.
  expect(await sentWith()).toEqual([]);
  await inPage(() => answerSaves(true));
  await expect.poll(sentWith).toMatchObject([{ modelSelection: { mode: "manual", manualModelId: "deep" } }]);
});

// Unticking quick starts a save of the pool with deep alone. The switch to manual during that save
// is dropped, and unticking deep afterwards would empty the pool, so it is refused with a toast.
// That leaves two saves in all: the custom pool and the reset.
test("a pool keeps one model, and a change during a save is not taken", async () => {
  await at("input[value=quick]").click();
  // The radio is marked aria-disabled during the save, and force skips the wait for it to become
  // enabled.
  await at("#modelSelectionModeManual").click({ force: true });
  await inPage(() => answerSaves(true));
  await at("input[value=deep]").click();
  await textOf(".toast-warning").toContain("At least one model");
  expect(
    await at("input:checked").evaluateAll((all) => all.map((one) => one.id || one.getAttribute("value"))),
  ).toEqual(["modelSelectionModeAuto", "deep"]);
  await at("#modelSelectionReset").click();
  expect(await saves()).toMatchObject([
    { mode: "auto", autoPoolMode: "custom", autoModelIds: ["deep"] },
    { mode: "auto", autoPoolMode: "recommended", autoModelIds: ["quick", "deep"] },
  ]);
});

test("a save that fails is taken back and told; a late one leaves the next conversation alone", async () => {
  await textOf("#modelSelectionStatus").toBe("");
  await at("#modelSelectionModeManual").click();
  await inPage(() => answerSaves(false));
  await textOf("#modelSelectionStatus").toContain("could not be saved");
  await textOf("#modelSelectionLabel").toBe("Automatic");

  await at("#modelSelectionModeManual").click();
  await inPage((base) => {
    // The conversation changes while the save is open, so the answer reaches the models of the old
    // one and must not alter the label of the new one.
    base.show("b");
    answerSaves(true);
  });
  await bench.settle();
  await textOf("#modelSelectionLabel").toBe("Automatic");
  expect(await at("#modelSelectionPopover").isVisible()).toBe(false);
});

// A failed read leaves the models unloaded. Sending tries to read them once more, and then goes on
// with null instead of holding the message.
test("without a list of models the message goes without a choice", async () => {
  await inPage((base) => {
    base.main.answers.listModelSelection = () => ({ ok: false, error: "MODEL_CATALOG_UNAVAILABLE" });
    base.show("b");
  });
  await at("#modelSelectionBtn").click();
  await textOf("#modelSelectionEmpty").toContain("not available");
  await say();
  await expect.poll(sentWith).toEqual([null]);
});

// The fallback model is deep in both cases. With the list filled its label DEEP is found; with an
// empty list there is no label to find, so the general wording stands in.
test.each<[string[], string]>([
  [["quick", "deep"], "DEEP"],
  [[], "Current model"],
])("a choice that is gone shows who answers, and can be reset (models: %j)", async (ids, label) => {
  await inPage((base, ids: string[]) => {
    const selection = {
      mode: "manual",
      manualModelId: "gone",
      autoPoolMode: "recommended",
      autoModelIds: [],
    };
    const models = ids.map((id) => ({ id, label: id.toUpperCase(), modelID: `${id}-1` }));
    base.main.answers.listModelSelection = () => ({ ok: true, models, selection, fallbackModelId: "deep" });
    base.show("b");
  }, ids);
  await textOf("#modelSelectionLabel").toBe(label);
  expect(await at("#modelSelectionBtn").getAttribute("title")).toContain(
    `not in use any more. ${label} answers`,
  );
  await at("#modelSelectionBtn").click();
  await at("#modelSelectionReset").click();
  // The reset takes in all listed models. It also works with none, because a manual choice can
  // still be left then.
  await expect.poll(saves).toMatchObject([{ mode: "auto", autoModelIds: ids }]);
});
