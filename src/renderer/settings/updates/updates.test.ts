/*
 * Runs the update code in a page against the scripted client and compares the words that appear
 * there. Both helpers are sent into the page as source text, so they can use only the entry they
 * are given and the globals of the page. showAbout needs the listener and the language that
 * showStates has set up, and therefore runs second.
 */
import { expect, onTestFinished, test } from "vitest";
import { startPageBench } from "../../base/testing/bench.ts";

type Entry = typeof import("./testing/entry.ts");

async function showStates({ initI18n, initUpdateSettings, push, stateOf }: Entry) {
  await initI18n();
  await initUpdateSettings();
  const failure = (code: string) => ({ phase: "error", error: { code, detail: "The reason." } }) as const;
  // Built before the states below but pushed last, so its stamp is older than the shown one. It is
  // dropped, and the unpacking words appear a second time.
  const late = stateOf({ hasUpdate: true, phase: "checking" });
  const progress = { percent: 12.3, transferred: 0, total: 0, bytesPerSecond: 0 };
  // 123.4 is clamped to 100 and counts as unpacking, while 12.3 is shown as 12%.
  const whole = { ...progress, percent: 123.4 };
  return [
    stateOf(failure("NO_SERVICE_URL")),
    stateOf(failure("UNKNOWN")),
    stateOf({ hasUpdate: true, phase: "available", isClone: true }),
    stateOf({ hasUpdate: true, phase: "available", canAutoInstall: true }),
    stateOf({ hasUpdate: true, phase: "downloading", progress }),
    stateOf({ hasUpdate: true, phase: "downloading", progress: whole }),
    late,
  ].map((state) => {
    // Leaves each result with only the toast that its own push has raised.
    for (const toast of document.querySelectorAll(".toast")) toast.remove();
    // The listeners draw within this call, so the words can be read right after it.
    push(state);
    if (document.getElementById("updateChrome")?.hidden) return "hidden";
    const parts = document.querySelectorAll(
      "#updatePillText, #updatePopoverDesc, #updatePrimaryBtn:enabled, .toast",
    );
    return [...parts].map(({ textContent }) => textContent.trim()).join(" | ");
  });
}

function showAbout({ drawUpdateSection, push, render, stateOf }: Entry) {
  const about = document.createElement("div");
  const found = { hasUpdate: true, source: "service", canAutoInstall: true } as const;
  return [{ isClone: true }, { ...found, phase: "downloaded" } as const].map((members) => {
    push(stateOf(members));
    render(drawUpdateSection(), about);
    return about.textContent.replace(/\s+/g, " ").trim();
  });
}

test("pill and About page have true words for each state; a version is announced once; a late state is dropped", async () => {
  const bench = await startPageBench({ entry: "settings/updates/testing/entry.ts" });
  onTestFinished(() => bench.stop());
  await bench.load('<div id="updateChrome" hidden></div>');
  const unpacking =
    "Unpacking the update | The update has arrived, and is being checked and unpacked. You can go on working.";
  // The clone is the first available state and uses up the one reminder for 2.0.0, which is why
  // the next available state has no toast at its end.
  expect(await bench.page.evaluate(`(${showStates})(globalThis.base)`)).toEqual([
    "hidden",
    "Update failed | The reason. | Check for updates",
    expect.stringMatching(/updated through git.*\| Version 2.0.0 is available.$/),
    "Update available | Version 2.0.0 can be installed. You have 1.0.0. | Download and install",
    "Downloading 12% | The update is being downloaded. You can go on working.",
    unpacking,
    unpacking,
  ]);
  expect(await bench.page.evaluate(`(${showAbout})(globalThis.base)`)).toEqual([
    expect.stringMatching(/updated through git.*start it again.$/),
    "Version 2.0.0 is available. You have 1.0.0. Check for updates Restart",
  ]);
});
