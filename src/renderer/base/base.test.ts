/*
 * Drives the page's base modules in a loaded page with real keys, clicks and wheel turns, and
 * checks what a person meets there: dialogs, layers, menus, toasts, select lists, the language and
 * the scrolling of a panel. One bench serves all tests; the page is loaded anew before each, and
 * the scrolling tests then load markup of their own. Functions given to `evaluate` run inside the
 * page, so they reach the code through `globalThis.base` and get the test's values only as
 * arguments. What happens there is collected in arrays on the page's `globalThis` and read back
 * later.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type PageBench, startPageBench } from "./testing/bench.ts";

let bench: PageBench;

beforeAll(async () => {
  bench = await startPageBench({
    answers: { getLocale: { ok: true, locale: "en" } },
  });
}, 60_000);
// When the start has failed there is no bench yet, and the cleanup must not add an error of its
// own.
afterAll(() => bench?.stop());
// A new load also empties the arrays that the last test has left on the page's `globalThis`.
// `behind` stands for whatever had the focus before a dialog came.
beforeEach(() => bench.load('<div id="page"><input id="behind"><button id="opener">Open</button></div>'));

/**
 * Falls back to the class name, since an element without an id answers an empty string for it.
 */
const focused = () =>
  bench.page.evaluate(() => document.activeElement?.id || document.activeElement?.className);

/** Opens a dialog from the page; its answer is read with `answer()`. */
const ask = (kind: "confirm" | "choose", title = "Sure?") =>
  bench.page.evaluate(
    ([which, text]) => {
      const { confirmDialog, chooseDialog } = globalThis.base;
      const options = [
        { value: "queue", label: "Queue" },
        { value: "steer", label: "Steer" },
      ];
      // Both calls give a promise that settles only when the dialog is answered.
      const answer =
        which === "confirm" ? confirmDialog({ title: text }) : chooseDialog({ title: text, options });
      const log = globalThis as { answers?: unknown[] };
      // The promise is neither returned nor awaited: `evaluate` would then wait for an answer that
      // comes only from the keys and clicks the test sends afterwards.
      void (answer as Promise<unknown>).then((value) => {
        log.answers = [...(log.answers ?? []), value];
      });
    },
    [kind, title] as const,
  );
/**
 * The list is made with the first answer, so until then an empty one is given.
 */
const answers = () => bench.page.evaluate(() => (globalThis as { answers?: unknown[] }).answers ?? []);

// Five rounds, each with its own way to answer. Shift+Tab moves from the confirming button to the
// other one, so the same Enter then answers false. The fourth way clicks the title, which lies
// within the card, and then the corner of the page at 5, 5, outside of it.
test("a confirmation is answered by keys and clicks, and gives the focus back", async () => {
  const { page } = bench;
  const ways: [() => Promise<unknown>, boolean][] = [
    [() => page.keyboard.press("Enter"), true],
    [() => page.keyboard.press("Shift+Tab").then(() => page.keyboard.press("Enter")), false],
    [() => page.keyboard.press("Escape"), false],
    [
      () =>
        page
          .locator(".name-prompt-title")
          .click()
          .then(() => page.mouse.click(5, 5)),
      false,
    ],
    [() => page.locator(".confirm-dialog-confirm").click(), true],
  ];
  for (const [act] of ways) {
    // The focus is put there anew in each round, so that its return shows for this way of
    // answering and is not left over from the round before.
    await page.focus("#behind");
    await ask("confirm");
    await act();
    expect(await focused()).toBe("behind");
  }
  // The order is that of the ways: true, false, false, false, true. A dialog that answered twice
  // would make the list longer than five.
  expect(await answers()).toEqual(ways.map(([, expected]) => expected));
});

test("the next dialog takes the place of the open one, and Enter answers only the next", async () => {
  // This one is never answered by hand. The second dialog pushes it out, which counts as a refusal
  // and gives the first false in the list below.
  await ask("confirm", "First");
  await ask("confirm", "Second");
  expect(await bench.page.locator(".modal-panel").allInnerTexts()).toEqual([
    expect.stringContaining("Second"),
  ]);
  await bench.page.keyboard.press("Enter");
  await ask("choose");
  await bench.page.keyboard.press("Escape");
  await ask("choose");
  await bench.page.getByRole("button", { name: "Steer" }).click();
  // In order: the pushed out dialog false, the second one true by Enter, the choice left by Escape
  // null, and the value of the clicked option. So null, not false, tells that no option was
  // chosen.
  expect(await answers()).toEqual([false, true, null, "steer"]);
});

test("keys that belong to an input method, and an Enter held down from before, answer nothing", async () => {
  await ask("confirm");
  await bench.page.evaluate(() => {
    // The events are made by hand because `keyboard.press` has no way to set `isComposing` or
    // `repeat`. They must bubble, as a listener may sit on an element further out than the focused
    // one.
    const press = (init: KeyboardEventInit) =>
      document.activeElement?.dispatchEvent(
        new KeyboardEvent("keydown", { bubbles: true, cancelable: true, ...init }),
      );
    press({ key: "Escape", isComposing: true });
    press({ key: "Enter", isComposing: true });
    press({ key: "Enter", repeat: true });
  });
  // An empty list alone would not do, since a dialog could vanish without an answer; so the card
  // is counted as well.
  expect(await answers()).toEqual([]);
  expect(await bench.page.locator(".modal-card").count()).toBe(1);
});

// Two layers are stacked, a modal sheet and a popover anchored in it, above a page that has a
// shortcut. The log then tells which layer took which key: Control+f is silent at first, the first
// Escape reaches the popover, the second the sheet, and only then does Control+f run the shortcut.
test("behind a dialog nothing can be used; only the top layer gets Escape", async () => {
  const { page } = bench;
  await page.evaluate(() => {
    const { addShortcut, openPopover, openLayer, el } = globalThis.base;
    const log: string[] = [];
    Object.assign(globalThis, { log });
    addShortcut({ key: "f", command: true, run: () => log.push("find") });
    const sheet = el("section", "", { id: "sheet" });
    sheet.append(el("button", "", { id: "inSheet", textContent: "More" }));
    document.body.append(sheet);
    const layer = openLayer({
      element: sheet,
      modal: true,
      // The layer only tells that it should go, and its owner closes it. `layer` can be used in
      // here because the callback runs long after `openLayer` has returned.
      onDismiss: (reason) => {
        log.push(`sheet ${reason}`);
        layer.close();
      },
    });
    const anchor = document.getElementById("inSheet") as HTMLElement;
    anchor.focus();
    openPopover({
      anchor,
      element: el("div", "", { textContent: "Popover" }),
      onClose: () => log.push("popover"),
    });
  });
  await page.keyboard.press("Control+f");
  await page.keyboard.press("Escape");
  // Read between the two Escapes: with the popover gone, the sheet is still open and must go on
  // blocking the page.
  expect(await page.evaluate(() => document.getElementById("page")?.inert)).toBe(true);
  await page.keyboard.press("Escape");
  await page.keyboard.press("Control+f");
  expect(await page.evaluate(() => (globalThis as unknown as { log: string[] }).log)).toEqual([
    "popover",
    "sheet escape",
    "find",
  ]);
  expect(await page.evaluate(() => document.getElementById("page")?.inert)).toBe(false);
});

// The second click of a double click comes when the first has already opened something. On a
// toggle it would close the menu again, and on the opener it would land outside the new dialog and
// dismiss it.
test("a double click on what opens a dialog or a menu leaves it open, with its focus", async () => {
  const { page } = bench;
  await page.evaluate(() => {
    const { openDialog, toggleMenu, el } = globalThis.base;
    const menu = el("button", "", { id: "menu", textContent: "Menu" });
    menu.onclick = () => toggleMenu(menu, [{ label: "Rename", run: () => undefined }]);
    document.getElementById("page")?.append(menu);
    const opener = document.getElementById("opener") as HTMLElement;
    // The element that `fill` returns is the one to get the focus, which the typing below checks
    // without a click into the field.
    const fill = (card: HTMLElement) => {
      card.append(el("input"));
      return card.querySelector("input");
    };
    opener.onclick = () => void openDialog({ className: "", cardClass: "", dismissed: null, fill });
  });
  await page.locator("#menu").dblclick();
  // The entry can only be clicked if the menu has outlived the double click.
  await page.getByRole("menuitem", { name: "Rename" }).click();
  await page.locator("#opener").dblclick();
  await page.keyboard.type("typed at once");
  expect(await page.locator(".modal-card input").inputValue()).toBe("typed at once");
});

test("the second click of a double click goes to no button that the first has brought there", async () => {
  const { page } = bench;
  await page.evaluate(() => {
    // The guard against stray second clicks comes with `bindDocument`, so it has to be called
    // before the rows are tried.
    const { bindDocument, el } = globalThis.base;
    bindDocument();
    const list = el("div", "", { id: "closesUp" });
    for (const name of ["Ann", "Ben", "Cem"]) {
      const row = el("div");
      // When Ann's row goes, Ben's moves up under the pointer, where the second click would remove
      // it too.
      row.append(el("button", "", { textContent: `Remove ${name}`, onClick: () => row.remove() }));
      list.append(row);
    }
    let count = 0;
    const more = el("button", "", { textContent: "More", onClick: () => (more.value = String(++count)) });
    document.getElementById("page")?.append(more, list);
  });
  await page.getByRole("button", { name: "Remove Ann" }).dblclick();
  expect(await page.locator("#closesUp button").allInnerTexts()).toEqual(["Remove Ben", "Remove Cem"]);
  // The button stays where it is, so both clicks are meant for it and have to count. The guard may
  // not simply drop every second click.
  await page.getByRole("button", { name: "More" }).dblclick();
  expect(await page.getByRole("button", { name: "More" }).getAttribute("value")).toBe("2");
});

test("a toast shows its message as text; a failed action can be tried again", async () => {
  const { page } = bench;
  await page.evaluate(() => {
    let tries = 0;
    globalThis.base.showToast("<b>bold</b>", "error", 1500);
    // The action fails at its first try, as 1 is not above 1, and succeeds at the second. The
    // toast would stay for 60 seconds by itself, so when it goes during the test, that is due to
    // the success.
    globalThis.base.showActionToast(
      "Moved",
      "Undo",
      async () => ({ ok: ++tries > 1, error: "BUSY" }),
      "success",
      60_000,
    );
  });
  // The tags are to be read as typed; had they been taken as markup, the text would be just the
  // word.
  expect(await page.locator(".toast-error").innerText()).toBe("<b>bold</b>");
  await page.locator(".toast-error").waitFor({ state: "detached" });
  const toast = page.locator(".toast-success");
  await toast.getByRole("button").click();
  await page.locator('[data-action-state="failed"]').waitFor();
  // Gives the page time to take the toast away wrongly, before the next line counts that it is
  // still there.
  await bench.settle();
  expect(await toast.count()).toBe(1);
  await toast.getByRole("button").click();
  await toast.waitFor({ state: "detached" });

  // What stays until it was read can be closed, and stands there once.
  await page.evaluate(() => {
    // The same message is shown twice with a duration of 0, which means no end by time. The click
    // below would fail if the locator found two toasts with a close button.
    for (const _ of [1, 2]) globalThis.base.showToast("Choose a version", "info", 0);
  });
  await page.locator(".toast-info").getByRole("button", { name: "Close" }).click();
  await page.locator(".toast-info").waitFor({ state: "detached" });
});

// Goes through the list of a select with a disabled middle option. The first ArrowDown opens it at
// Small, the second passes over Medium to Large, and Enter takes that. Opened again it stands at
// Large, from where ArrowDown goes round to Small.
test("a select added later gets a list that works by keyboard and tells of one change", async () => {
  const { page } = bench;
  await page.evaluate(() => {
    globalThis.base.initCustomSelects();
    // Inserted after `initCustomSelects`, so the list can only come from its watch over the page.
    document.body.insertAdjacentHTML(
      "beforeend",
      `<select id="size" class="settings-select" aria-label="Size"><option value="s">Small</option>
       <option value="m" disabled>Medium</option><option value="l">Large</option></select>`,
    );
    const log: string[] = [];
    Object.assign(globalThis, { log });
    // Listens at the document, which the change event reaches only because it bubbles, as a native
    // one does.
    document.addEventListener("change", (event) => log.push((event.target as HTMLSelectElement).value));
  });
  const button = page.locator("#sizeCustomButton");
  await button.press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  expect([await button.innerText(), await focused()]).toEqual(["Large", "sizeCustomButton"]);
  await button.click();
  await page.keyboard.press("ArrowDown");
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe("Small");
  // Disabled while its list is open: the list has to close by itself, and the button to follow.
  await page.evaluate(() => document.getElementById("size")?.setAttribute("disabled", ""));
  await page.locator(".tovix-select-menu").waitFor({ state: "hidden" });
  // One entry for one choice. Walking through the options, and the closing without a choice, have
  // told nobody.
  expect(await page.evaluate(() => (globalThis as unknown as { log: string[] }).log)).toEqual(["l"]);
  expect(await button.isDisabled()).toBe(true);
});

test("the language follows the saved one, mirrors the page and tells its listeners once", async () => {
  const { page } = bench;
  await page.evaluate(async () => {
    const { initI18n, onLocaleChange, setLocale } = globalThis.base;
    document.body.insertAdjacentHTML("beforeend", '<button id="marked" data-i18n="prompt.cancel"></button>');
    await initI18n();
    const log: string[] = [];
    Object.assign(globalThis, { log });
    // Added after `initI18n`, so that the log holds only what the calls below bring about.
    onLocaleChange((locale) => log.push(locale));
    await setLocale("fr");
    // Two changes at once: the later wins, and the one it overtakes is neither told to listeners
    // nor saved.
    await Promise.all([setLocale("zh-CN"), setLocale("ar")]);
  });
  expect(
    await page.evaluate(() => {
      const { dir, lang } = document.documentElement;
      const marked = document.getElementById("marked")?.textContent;
      return [dir, lang, document.body.className, marked, (globalThis as unknown as { log: string[] }).log];
    }),
  ).toEqual(["rtl", "ar", "locale-ar", "إلغاء", ["ar"]]);
  // The main process is asked to save once as well. The call with `fr` has left no trace here or
  // in the log.
  expect(await bench.calls("setLocale")).toEqual([["ar"]]);
  // Going back has to undo the direction and take the class for the language off the body.
  await page.evaluate(() => globalThis.base.setLocale("en"));
  expect(await page.evaluate(() => [document.documentElement.dir, document.body.className])).toEqual([
    "ltr",
    "",
  ]);
});

test("a panel follows its content in the frame in which it grows, but not what the reader opens", async () => {
  await bench.load(`<div class="session-messages is-active" style="position:fixed;inset:0;overflow:auto">
    <div id="text" style="block-size:2000px"><details><summary>More</summary></details></div></div>`);
  const fromEnd = await bench.page.evaluate(async () => {
    const { bindPanelScroll, followGrowth, getActiveMessagesEl, scrollToBottom } = globalThis.base;
    const panel = getActiveMessagesEl() as HTMLElement;
    const text = document.getElementById("text") as HTMLElement;
    let isMoreComing = true;
    bindPanelScroll(panel);
    followGrowth(panel, text, () => isMoreComing);
    // The timeout set within the frame callback runs after that frame has been laid out and drawn,
    // so the distance is measured at the earliest moment a reader could see it.
    const frame = () => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    // Answers how many pixels lie below the view afterwards; 0 means that the panel has followed.
    const grow = async (pixels: number) => {
      text.style.blockSize = `${text.offsetHeight + pixels}px`;
      await frame();
      return Math.round(panel.scrollHeight - panel.scrollTop - panel.clientHeight);
    };
    scrollToBottom();
    await frame();
    const followed = [await grow(30), await grow(700)];
    // Once nothing more is announced, growth is not followed, and the 300 added pixels stay below
    // the view.
    isMoreComing = false;
    const atRest = await grow(300);
    isMoreComing = true;
    scrollToBottom();
    await frame();
    // More is coming again and the panel is at its end, yet the click on the summary is the
    // reader's own act. From then on the 300 pixels stay below.
    document.querySelector("summary")?.click();
    return [...followed, atRest, await grow(300)];
  });
  // The first two growths, of 30 and 700 pixels, are followed; the third finds nothing more
  // coming, the fourth comes after the reader's click.
  expect(fromEnd).toEqual([0, 0, 300, 300]);
});

test("what belongs below an answer does not push it out of sight, nor hold up who has passed it", async () => {
  // Builds a panel 600 pixels high with 900 pixels of earlier content, then the answer, the cards
  // below it and perhaps newer content. Answers where `scrollToNewest` has put it and whether it
  // now counts as detached from the end.
  const placeOf = async (answer: number, cards: number[], { isAtEnd = false, next = "" } = {}) => {
    await bench.load(`<div class="session-messages is-active" style="position:fixed;inset:0;block-size:600px;overflow:auto">
      <div><div style="block-size:900px"></div><div style="block-size:${answer}px"></div>
      ${cards.map((size) => `<div data-below-answer style="block-size:${size}px"></div>`).join("")}${next}</div></div>`);
    return bench.page.evaluate((wantsEnd) => {
      const panel = globalThis.base.getActiveMessagesEl() as HTMLElement;
      if (wantsEnd) globalThis.base.scrollToBottom();
      globalThis.base.scrollToNewest();
      return [Math.round(panel.scrollTop), globalThis.base.isUserScrollDetached()];
    }, isAtEnd);
  };
  // All fits: 900 + 200 + 200 is 1300, less the view of 600 gives 700, the very end, so the panel
  // goes on following.
  expect(await placeOf(200, [100, 100])).toEqual([700, false]);
  // The end would be at 2000 - 600 = 1400, past the answer's start at 900. The panel stops at 900
  // and counts as detached.
  expect(await placeOf(200, [300, 300, 300])).toEqual([900, true]);
  // Of a long answer the end, and the first card with its buttons.
  expect(await placeOf(2000, [300, 300])).toEqual([900 + 2000 + 300 - 600, true]);
  // The card of 900 is taller than the view. It is shown from its top, with the last 140 pixels of
  // the answer above it: 2900 - 140 = 2760.
  expect(await placeOf(2000, [900])).toEqual([900 + 2000 - 140, true]);
  // The same cards as in the second case, but the reader was at the end already and is left there,
  // at 1400.
  expect(await placeOf(200, [300, 300, 300], { isAtEnd: true })).toEqual([1400, false]);
  // Something newer follows the cards, so they no longer hold the view back: 2050 - 600 = 1450 is
  // the end.
  expect(await placeOf(200, [300, 300, 300], { next: "<p style='block-size:50px;margin:0'></p>" })).toEqual([
    1450,
    false,
  ]);
});

// The growth comes in twenty steps, each followed by a frame. Were they all followed, the focused
// link would be carried up and out of the view; its top must not fall below 0.
test("a panel stops following before a link that has the keyboard's focus leaves the view", async () => {
  await bench.load(`<div class="session-messages is-active" style="position:fixed;inset:0;overflow:auto">
    <div id="text" style="block-size:2000px;padding-block-start:1700px"><a href="#">Source</a></div></div>`);
  await bench.page.evaluate(() => {
    const { bindPanelScroll, followGrowth, getActiveMessagesEl, scrollToBottom } = globalThis.base;
    const panel = getActiveMessagesEl() as HTMLElement;
    bindPanelScroll(panel);
    followGrowth(panel, document.getElementById("text") as HTMLElement, () => true);
    scrollToBottom();
  });
  // Moves the focus to the link, the only thing on this page that can take it.
  await bench.page.keyboard.press("Tab");
  const top = await bench.page.evaluate(async () => {
    const text = document.getElementById("text") as HTMLElement;
    for (let step = 0; step < 20; step += 1) {
      text.style.blockSize = `${text.offsetHeight + 60}px`;
      await new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
    }
    await globalThis.settle();
    return document.querySelector("a")?.getBoundingClientRect().top;
  });
  expect(top).toBeGreaterThanOrEqual(0);
});

test("a panel follows new content until the reader moves up, and again once back at the end", async () => {
  const { page } = bench;
  await bench.load(`
    <div class="session-messages is-active" style="position:fixed;inset:0 0 100px;overflow:auto">
      <div id="text" style="block-size:2000px"></div></div>
    <button id="scrollToBottomBtn" style="position:fixed;bottom:0" hidden>Latest</button>`);
  // Grows the text and asks for the end as code that adds messages would; whether the panel goes
  // there depends on the reader.
  const grow = async (pixels: number) => {
    await page.evaluate((by) => {
      const text = document.getElementById("text") as HTMLElement;
      text.style.blockSize = `${text.offsetHeight + by}px`;
      globalThis.base.scrollToBottomAfterLayout();
    }, pixels);
    await bench.settle();
  };
  const distance = () =>
    page.evaluate(() => {
      const panel = globalThis.base.getActiveMessagesEl() as HTMLElement;
      return Math.round(panel.scrollHeight - panel.scrollTop - panel.clientHeight);
    });
  await page.evaluate(() => {
    globalThis.base.bindPanelScroll(globalThis.base.getActiveMessagesEl() as HTMLElement);
    globalThis.base.initScrollToBottom();
    globalThis.base.scrollToBottom();
  });
  await grow(50);
  expect(await distance()).toBe(0);

  await page.mouse.move(300, 200);
  await page.mouse.wheel(0, -120);
  // The wheel scrolls some time after the call has returned, so the distance is polled.
  await expect.poll(distance).toBeGreaterThan(100);
  await grow(50);
  // About 120 pixels from the wheel and 50 from the growth; a panel that still followed would be
  // at 0.
  expect(await distance()).toBeGreaterThan(150);
  expect(await page.locator("#scrollToBottomBtn").isVisible()).toBe(true);

  await page.mouse.wheel(0, 400);
  // The turn of 400 is more than what is left and ends at the bottom. Near the end is enough to
  // follow again, as the growth by 10 then shows.
  await expect.poll(distance).toBeLessThan(72);
  await page.locator("#scrollToBottomBtn").waitFor({ state: "hidden" });
  await grow(10);
  expect(await distance()).toBe(0);

  // The click puts the keyboard's attention on the panel, so that PageUp scrolls it.
  await page.mouse.click(300, 200);
  await page.keyboard.press("PageUp");
  await expect.poll(distance).toBeGreaterThan(100);
  await bench.settle();
  expect(await distance()).toBeGreaterThan(100);
  await page.locator("#scrollToBottomBtn").click();
  expect(await distance()).toBe(0);
});

test("small moves, the scroll bar and late events leave a reader where they are, and a click moves nobody", async () => {
  const { page } = bench;
  await bench.load(`<div class="session-messages is-active" style="position:fixed;inset:0;overflow:auto">
    <div id="text"><div id="above" style="block-size:1000px"></div>
      <div id="read" style="block-size:2000px"></div></div></div>`);
  await page.evaluate(() => {
    const { bindPanelScroll, followGrowth, getActiveMessagesEl, scrollToBottom } = globalThis.base;
    const panel = getActiveMessagesEl() as HTMLElement;
    bindPanelScroll(panel);
    followGrowth(panel, document.getElementById("text") as HTMLElement, () => true);
    scrollToBottom();
  });
  /** Makes a part of the content taller, and answers how far from the end the reader is then. */
  const grow = async (id: string, pixels: number) => {
    await page.evaluate(
      ([name, by]) => {
        const part = document.getElementById(name) as HTMLElement;
        part.style.blockSize = `${part.offsetHeight + by}px`;
      },
      [id, pixels] as const,
    );
    await bench.settle();
    return page.evaluate(() => {
      const panel = globalThis.base.getActiveMessagesEl() as HTMLElement;
      return Math.round(panel.scrollHeight - panel.scrollTop - panel.clientHeight);
    });
  };
  await page.mouse.click(300, 200);
  await grow("read", 300);
  // Growing by 0 only settles the page and reads the distance.
  await expect.poll(() => grow("read", 0)).toBe(0);

  await page.mouse.wheel(0, -30);
  await expect.poll(() => grow("read", 0)).toBe(30);
  // A touchpad is never moved quite straight, and older messages come in meanwhile.
  await page.mouse.wheel(3, 0);
  // The 500 pixels come in above what is being read, so the distance to the end has to stay at 30.
  expect(await grow("above", 500)).toBe(30);
  // Growth below adds to the distance: 30 + 40 = 70, so the small move upwards has stopped the
  // following.
  expect(await grow("read", 40)).toBe(70);
  await page.mouse.wheel(0, 500);
  // Each poll adds another 10 pixels, and the distance is 0 only when these are followed.
  await expect.poll(() => grow("read", 10)).toBe(0);

  // The held button stands for a drag of the scroll bar: the position changes with no wheel or key
  // to explain it.
  await page.mouse.down();
  await page.evaluate(async () => {
    const panel = globalThis.base.getActiveMessagesEl() as HTMLElement;
    // The page's own scroll from before ends only now; then the bar is drawn up.
    panel.dispatchEvent(new Event("scrollend"));
    panel.scrollTop -= 40;
    await globalThis.settle();
  });
  await page.mouse.up();
  // The 40 pixels of the drag and the 100 of the growth.
  expect(await grow("read", 100)).toBe(140);
  await page.evaluate(() => {
    const panel = globalThis.base.getActiveMessagesEl() as HTMLElement;
    globalThis.base.scrollToBottom();
    // Leaves the panel at its end but no longer following. The wheel below cannot move it any
    // further, so the turn itself has to count as the wish to follow.
    globalThis.base.detachAutoFollowForUserNavigation(panel);
  });
  // Who is at the end already and turns on wants to go on with what comes.
  await page.mouse.wheel(0, 100);
  await expect.poll(() => grow("read", 10)).toBe(0);
});
