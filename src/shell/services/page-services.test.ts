/*
 * Exercises the clipboard, page file and notification services against a live page. One bench with
 * one page serves all the tests, so what a test pastes or replaces in the page is still there for
 * the next, and their order matters.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { folderForFile } from "../../shared/testing/folders.ts";
import { type ServicesBench, startServicesBench } from "./testing/bench.ts";

const folder = folderForFile();
const pixel = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);
let bench: ServicesBench;

beforeAll(async () => {
  bench = await startServicesBench();
  await bench.load('<textarea id="text"></textarea><input type="file" id="files" multiple>');
});

afterAll(async () => {
  await bench.stop();
});

async function paste() {
  await bench.page.locator("#text").focus();
  await bench.page.keyboard.press("Control+V");
}

test("what was copied is told after a paste: texts and formats", async () => {
  const { clipboard } = bench.services;
  // Holds only while nothing has been pasted in this page, so this test has to stay ahead of the
  // others.
  expect(await clipboard.read()).toEqual({ formats: [], text: "", html: "", filePaths: [] });

  await clipboard.writeText("Grüße, 世界");
  await paste();
  expect(await clipboard.read()).toMatchObject({ formats: ["text/plain"], text: "Grüße, 世界" });

  // The picture crosses into the page as a plain array of numbers and becomes bytes again there.
  await bench.page.evaluate(
    (bytes) => {
      const png = new Blob([new Uint8Array(bytes)], { type: "image/png" });
      return navigator.clipboard.write([new ClipboardItem({ "image/png": png })]);
    },
    [...pixel],
  );
  await paste();
  // A copied picture has bytes but no place on disk.
  expect(await clipboard.read()).toMatchObject({ formats: ["image/png"], text: "", filePaths: [] });
});

test("files of the user have their paths, and files that the page made have none", async () => {
  // Umlaut, comma, quotes, spaces and Chinese characters: a path that gets encoded or split on its
  // way back would fail the comparison below.
  const filePath = path.join(folder, "Ü, 'quoted' 报告.txt");
  writeFileSync(filePath, "x");
  await bench.page.locator("#files").setInputFiles(filePath);
  const paths = await bench.page.evaluate(async () => {
    const [picked] = document.querySelector<HTMLInputElement>("#files")?.files ?? [];
    if (!picked) throw new Error("Nothing was picked.");
    // A paste event built by hand carries the picked file, so the system's clipboard is not
    // involved.
    const clipboardData = new DataTransfer();
    clipboardData.items.add(picked);
    window.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
    const { pathForFile } = globalThis.services;
    // The second file has a path for its name but was made from memory, so the browser reports an
    // empty path for it.
    return [await pathForFile(picked), await pathForFile(new File(["x"], "/etc/passwd"))];
  });
  expect(paths).toEqual([filePath, ""]);
  expect(await bench.services.clipboard.read()).toMatchObject({ filePaths: [filePath] });
});

test("a notification's click focuses the window and reaches its sender once", async () => {
  let clicks = 0;
  // Nobody can click on the desktop of a test, so the page's notifications are kept where it can.
  await bench.page.evaluate(() => {
    const shown: Notification[] = [];
    const Real = Notification;
    // The subclass still calls the real constructor, so the notification is truly created and only
    // a reference to it is kept.
    globalThis.Notification = class extends Real {
      constructor(title: string, options?: NotificationOptions) {
        super(title, options);
        shown.push(this);
      }
    };
    Object.assign(globalThis, { shown });
  });
  const options = { title: "Done", body: "The sheet is ready." };
  expect(await bench.services.notifications.show(options, () => clicks++)).toBe(true);
  await bench.page.evaluate(() => {
    const [notification] = (globalThis as unknown as { shown: Notification[] }).shown;
    // The first click takes the listener out of the service's map, so the second one finds nothing
    // to call.
    notification?.dispatchEvent(new Event("click"));
    notification?.dispatchEvent(new Event("click"));
  });
  // The clicks travel over the link to this process, so the count is polled instead of read at
  // once.
  await expect.poll(() => clicks).toBe(1);
  // The service waits for the focus before it calls the listener, so a focus call has been made by
  // now. A click without a listener focuses as well, hence no exact number.
  expect(bench.focusCalls).toBeGreaterThan(0);
});
