/*
 * Runs the composer in a browser page and checks what pasting, dropping and picking files leave in
 * the text field, the chips, the toasts and the calls to the main process. One bench serves all
 * tests, while the page is loaded and the composer started afresh before each. A test sets
 * `main.answers` to decide what the main process replies, acts on the page, then reads
 * `bench.calls` for what was asked of it. Much of this happens asynchronously, so results are
 * polled for, and `bench.settle` comes before checks that something did not happen.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { type PageBench, pageRunner, startPageBench } from "../../base/testing/bench.ts";
import { buildPastedTextFileName, pastedTextToBuffer, shouldStagePastedText } from "./pasted-text.ts";

type Entry = typeof import("../testing/entry.ts");

/**
 * `#source` lies outside the composer's form. It is the field that text is copied from, and also a
 * place to paste that is not the composer's own.
 */
const BODY = `<div id="dropOverlay" hidden></div>
  <button id="interruptBtn"></button><button id="newChatBtn"></button><textarea id="source"></textarea>
  <form id="composer" class="composer">
    <div id="promptSuggestions"></div><div id="messageQueueArea"></div><div id="filePreviewArea"></div>
    <textarea id="promptInput"></textarea>
    <button id="attachBtn"></button><select id="sessionPermissionModeSelect"></select><button id="sendBtn"></button>
  </form>`;

const folder = folderForFile();
let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({ entry: "composer/testing/entry.ts" });
}, 60_000);
afterAll(async () => {
  // The bench is undefined when its start failed, and a second error here would only distract from
  // the first.
  await bench?.stop();
});
beforeEach(async () => {
  await bench.load(BODY);
  await inPage((base) => base.startComposer());
});

/**
 * Takes a function, not the bench itself, because `bench` is assigned only in `beforeAll`.
 */
const inPage = pageRunner<Entry>(() => bench);
const input = () => bench.page.locator("#promptInput");
/**
 * Leaves out chips that are still arriving, so polling for a name waits until the file is really
 * attached.
 */
const chips = () => bench.page.locator(".file-chip:not(.is-arriving) .file-chip-name").allInnerTexts();
const toasts = () => bench.page.locator(".toast-msg").allInnerTexts();

/** Copies the text out of one field and pastes it into the composer, with real keys. */
async function paste(text: string): Promise<void> {
  await bench.page.locator("#source").fill(text);
  await bench.page.locator("#source").focus();
  for (const key of ["Control+A", "Control+C"]) await bench.page.keyboard.press(key);
  await input().focus();
  await bench.page.keyboard.press("Control+V");
}

/** What a program puts onto the clipboard: texts by their type, and a picture. */
const pasteData = (texts: Record<string, string>, target = "#promptInput") =>
  bench.page.evaluate(
    ([values, selector]) => {
      const clipboardData = new DataTransfer();
      for (const [type, text] of Object.entries(values)) clipboardData.setData(type, text);
      // The picture goes along with every call, even when no texts are given.
      clipboardData.items.add(new File(["x"], "image.png", { type: "image/png" }));
      // The event must bubble to reach listeners on the document, and must be cancelable or
      // `defaultPrevented` would stay false.
      const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
      document.querySelector(selector)?.dispatchEvent(event);
      // Dispatching is synchronous, so this already tells whether a listener took the paste over
      // from the browser.
      return event.defaultPrevented;
    },
    [texts, target] as const,
  );

test("how long a pasted text may be, and what becomes of a longer one", () => {
  // Length is not the only measure: 4096 of 字 are fewer than 6000 characters and still become a
  // file. In UTF-8 they take 12,288 bytes, and 4095 take 12,285. Blank text stays out however long
  // it is, here 18,000 characters.
  const cases: [text: string, isFile: boolean][] = [
    ["x".repeat(5999), false],
    ["x".repeat(6000), true],
    ["字".repeat(4095), false],
    ["字".repeat(4096), true],
    [" \n".repeat(9000), false],
  ];
  // The first three characters label the case that fails.
  for (const [text, isFile] of cases) expect(shouldStagePastedText(text), text.slice(0, 3)).toBe(isFile);
  const bytes = (text: string) => new TextDecoder().decode(pastedTextToBuffer(text));
  // Line ends become "\n", and a last one is added only where it is missing.
  expect([bytes("a\r\nb"), bytes("a\n")]).toEqual(["a\nb\n", "a\n"]);
  // Months count from zero in `Date`, so 0 gives the "01" of January.
  expect(buildPastedTextFileName(new Date(2026, 0, 2, 3, 4, 5))).toBe("pasted-text-20260102-030405.md");
});

test("pasted text stays text and can be undone; paths of files and long texts attach", async () => {
  // One line is a path, but the others are not, so the whole must count as plain text.
  const terminal = "$ pwd\n/home/me/notes\n$ ls\nplan.md";
  await paste(terminal);
  expect(await input().inputValue()).toBe(terminal);
  // A single undo takes back the whole paste, so the text has to enter through the browser's own
  // editing history.
  await bench.page.keyboard.press("Control+Z");
  expect(await input().inputValue()).toBe("");
  expect(await bench.calls("pasteClipboardFiles")).toEqual([]);

  // A path that leads to no file must not be swallowed; it ends up in the field as text.
  await paste("/no/such/file");
  await expect.poll(() => input().inputValue()).toBe("/no/such/file");
  // One answer can carry files and errors together. The path with backslashes checks that the
  // warning shows only the last part of either kind of path.
  await inPage(({ main, staged }) => {
    const errors = [{ path: "C:\\work\\gone.txt", error: "FILE_NOT_FOUND" }];
    const files = [staged("plan.md", { isPrivate: true })];
    main.answers.pasteClipboardFiles = () => ({ ok: true, files, errors, empty: false });
  });
  await paste("/home/me/plan.md\n/home/me/gone.txt");
  await expect.poll(chips).toEqual(["plan.md"]);
  expect(await bench.page.locator(".file-chip-private").allInnerTexts()).toEqual(["Private"]);
  // Errors are told before the files are added, hence this order. The count covers only what was
  // attached.
  expect(await toasts()).toEqual([
    "gone.txt: The file is no longer there.",
    "Attached from the clipboard: 1",
  ]);

  // 5 × 2000 makes 10,000 characters, well over the limit. The file's name holds the time, so only
  // its pattern can be checked.
  await paste("long ".repeat(2000));
  await expect.poll(async () => (await chips()).at(-1)).toMatch(/^pasted-text-.*\.md$/);
  // When the file is refused, the text must fall back into the field in full.
  await inPage(({ main }) => {
    main.answers.pasteFile = () => ({ ok: false, error: "FILE_ERROR" });
  });
  // Emptied first, so that the length below counts this paste alone.
  await input().fill("");
  await paste("long ".repeat(2000));
  await expect.poll(async () => (await input().inputValue()).length).toBe(10_000);
});

test("formulas keep their value when they are pasted, and all else pastes as plain text", async () => {
  const { page } = bench;
  const half = "<math><mfrac><mn>1</mn><mn>2</mn></mfrac></math>";
  const copied = `<p>Light: 3×10<sup>8</sup> m/s, H<sub>2</sub>O, the 1<sup>st</sup> [2]<sup>[3]</sup></p>
    <ol><li>x<sup>2</sup> = 102</li><li>10<sup>2</sup> and ${half} of x</li></ol><pre>if a:\n    b  = 102</pre>
    <table style="vertical-align: top"><tr><td>m<span style="vertical-align: super">2</span></td><td>102</td></tr></table>
    <p>2<sup>3<sup>2</sup></sup> = 2<sup>9</sup><br>${half}<br>the end</p>`;
  // Selecting rendered elements and copying them lets the browser itself fill the clipboard, with
  // HTML as well as plain text.
  await page.evaluate((html) => {
    const words = document.body.appendChild(document.createElement("section"));
    words.innerHTML = html;
    getSelection()?.selectAllChildren(words);
  }, copied);
  await page.keyboard.press("Control+C");
  await input().focus();
  await page.keyboard.press("Control+V");
  // Plain text would turn x² into x2. The "st" of 1st and the mark [3] are raised too but are no
  // exponents, so they stay as they are. 2^(3²) keeps its brackets because 2³² would be another
  // number. Indentation and the tab between cells survive.
  expect(await input().inputValue()).toBe(
    [
      ...["Light: 3×10⁸ m/s, H₂O, the 1st [2][3]", "", "x² = 102", "10² and 1/2 of x"],
      ...["if a:", "    b  = 102", "m²\t102", "2^(3²) = 2⁹", "1/2", "", "the end"],
    ].join("\n"),
  );
  await page.keyboard.press("Control+Z");
  expect(await input().inputValue()).toBe("");
});

test("a pasted picture attaches wherever it is pasted, but not the picture of copied cells", async () => {
  // Copied cells come with text and a picture of themselves. The browser is left to paste the
  // text.
  expect(await pasteData({ "text/plain": "1\t2", "text/html": "<td>1</td>" })).toBe(false);
  expect(await pasteData({ "text/html": "<img>" }, "#source")).toBe(true);
  await expect.poll(chips).toEqual(["image.png"]);
  expect(await bench.page.locator(".file-chip-img").count()).toBe(1);
  // One call in all shows that the cells above sent no picture.
  expect(await bench.calls("pasteFile")).toHaveLength(1);
});

test("dropped files attach one by one, and one that fails does not stop the others", async () => {
  const { page } = bench;
  const names = ["one.txt", "two.txt", "three.txt"];
  // The drag below carries paths, so the files have to exist on disk.
  for (const name of names) writeFileSync(path.join(folder, name), "x");
  const session = await page.context().newCDPSession(page);
  const files = names.map((name) => path.join(folder, name));
  const drag = (type: "dragEnter" | "dragOver" | "drop") =>
    session.send("Input.dispatchDragEvent", {
      type,
      x: 20,
      y: 20,
      data: { items: [], files, dragOperationsMask: 1 },
    });
  const overlay = page.locator("#dropOverlay");
  await drag("dragEnter");
  await drag("dragOver");
  expect(await overlay.isVisible()).toBe(true);
  // The browser's driver cannot drag out of the window.
  await page.evaluate(() => {
    const dataTransfer = new DataTransfer();
    dataTransfer.items.add(new File([], "one.txt"));
    // No `relatedTarget` is given, so it is null, which the drop code takes for leaving the
    // window. The file inside is needed too, as drags without files are ignored.
    document.body.dispatchEvent(new DragEvent("dragleave", { dataTransfer, bubbles: true }));
  });
  await expect.poll(() => overlay.isVisible()).toBe(false);

  await inPage(({ main, staged }) => {
    // The same name gives the same `contentHash`, so a second drop brings the same contents again.
    main.answers.pasteFile = (_bytes: unknown, name: string) =>
      name === "two.txt"
        ? { ok: false, error: "UNSUPPORTED_TYPE" }
        : { ok: true, file: staged(name, { contentHash: name }) };
  });
  await drag("dragEnter");
  await drag("dragOver");
  await drag("drop");
  await expect.poll(chips).toEqual(["one.txt", "three.txt"]);
  expect(await overlay.isVisible()).toBe(false);
  expect(await toasts()).toEqual(["two.txt: This kind of file is not supported."]);
  // Dropping the same files again must add no second chip for any of them.
  for (const type of ["dragEnter", "dragOver", "drop"] as const) await drag(type);
  // Three calls from each of the two drops.
  await expect.poll(() => bench.calls("pasteFile")).toHaveLength(6);
  // The sixth call has been made by now, but its answer may not have been handled yet.
  await bench.settle();
  expect(await chips()).toEqual(["one.txt", "three.txt"]);
  await page.getByRole("button", { name: "Remove: one.txt" }).click();
  expect(await chips()).toEqual(["three.txt"]);
});

test("a file on its way stays with its conversation, and the message waits for it", async () => {
  const { page } = bench;
  await inPage(({ main, staged }) => {
    // Keeps the answer back until `test-arrival` fires. `data-awaited` shows that the listener is
    // in place, so `arrive` cannot fire too early.
    main.answers.pasteFile = (_bytes: unknown, name: string) =>
      new Promise((resolve) => {
        addEventListener("test-arrival", () => resolve({ ok: true, file: staged(name) }), { once: true });
        document.body.dataset.awaited = name;
      });
  });
  const arrive = async () => {
    await page.locator("body[data-awaited]").waitFor({ state: "attached" });
    await page.evaluate(() => {
      delete document.body.dataset.awaited;
      dispatchEvent(new Event("test-arrival"));
    });
  };
  await input().pressSequentially("See picture");
  await pasteData({});
  expect(await page.locator(".is-arriving").innerText()).toBe("image.png");
  // Sent while the picture is still on its way, and the conversation is left right after.
  await page.keyboard.press("Enter");
  await inPage(({ show }) => show("b"));
  await arrive();
  await expect.poll(() => bench.calls("sendMessage")).toHaveLength(1);
  const [[text, files, sessionId] = []] = await bench.calls("sendMessage");
  // The message goes to "a" with its picture, although "b" is on screen by then.
  expect([text, files, sessionId]).toMatchObject(["See picture", [{ name: "image.png" }], "a"]);
  expect(await chips()).toEqual([]);

  const kept = async () => (await bench.calls("keepDraftFiles")).at(-1);
  // The outer list holds the call's arguments: a single one, an empty list, since the sent file is
  // no draft any more.
  expect(await kept()).toEqual([[]]);

  // Now the other way round: pasted in "b" without sending, and it arrives while "a" is shown.
  await pasteData({});
  await inPage(({ show }) => show("a"));
  await arrive();
  await bench.settle();
  // Also out of sight the main process must not clear it away.
  expect(await kept()).toEqual([["/staging/image.png"]]);
  expect(await chips()).toEqual([]);
  await inPage(({ show }) => show("b"));
  await expect.poll(chips).toEqual(["image.png"]);
});

test("a file that is chosen right after New goes with the new conversation's message", async () => {
  // Loaded again because `beforeEach` has already started a composer that does not wait for a new
  // conversation.
  await bench.load(BODY);
  await inPage(async ({ main, show, staged, startComposer }) => {
    main.answers.pickFiles = () => ({ ok: true, files: [staged("timetable.jpg")], errors: [] });
    // Enter is pressed before the promise resolves, so the pick does not know its conversation
    // yet. Such work holds up messages of every conversation, and that makes this one wait for the
    // file.
    let coming: Promise<void> | undefined = new Promise((resolve) => {
      addEventListener("made", () => {
        show("b");
        document.querySelector("#promptInput")?.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter" }));
        coming = undefined;
        resolve();
      });
    });
    await startComposer({ untilSessionIsShown: () => coming });
  });
  await bench.page.locator("#attachBtn").dispatchEvent("click");
  await bench.settle();
  // The files are picked already, but they belong to nobody until the new conversation is shown.
  expect(await chips()).toEqual([]);
  await bench.page.evaluate(() => void dispatchEvent(new Event("made")));
  await expect.poll(() => bench.calls("sendMessage")).toHaveLength(1);
  const [[, files, sessionId] = []] = await bench.calls("sendMessage");
  expect([files, sessionId]).toMatchObject([[{ name: "timetable.jpg" }], "b"]);
});

test("a file without a path is not sent when it is larger than the main process takes", async () => {
  await bench.page.evaluate(() => {
    const clipboardData = new DataTransfer();
    // 21 MiB, just over the 20 MiB that are taken without a path.
    clipboardData.items.add(new File([new Uint8Array(21 * 1024 * 1024)], "big.bin"));
    clipboardData.items.add(new File([new Uint8Array(21 * 1024 * 1024)], "on-disk.bin"));
    document.dispatchEvent(new ClipboardEvent("paste", { clipboardData, cancelable: true }));
  });
  await expect.poll(chips).toEqual(["on-disk.bin"]);
  expect(await toasts()).toEqual([expect.stringMatching(/^big\.bin: .*too large.* Save it in a folder/)]);
  expect(await bench.calls("pasteFile")).toEqual([]);
  // The limit does not touch a file with a path, since only its path and name are handed over.
  expect(await bench.calls("stageFile")).toEqual([["/home/on-disk.bin", "on-disk.bin"]]);
});
