/*
 * Starts one page bench for a test file, loads a fixed body and calls startSettings before each
 * test, and hands back helpers that drive that page. The helpers share the bench variable, which
 * is set only once beforeAll has run, so they belong inside tests and hooks and not at the top of
 * a test file.
 */
import { afterAll, beforeAll, beforeEach, expect } from "vitest";
import type { PageBench } from "../../base/testing/bench.ts";

type Entry = typeof import("./entry.ts");

const BODY = `<footer id="accountRow" hidden>
    <button id="accountMenuBtn" class="account-button"></button><button id="settingsBtn">Settings</button>
  </footer><textarea id="promptInput"></textarea><section id="settingsPanel" hidden></section>`;

/** The settings in a browser, started anew for each test of the file, and the ways in which people use them. */
export function useSheet(start: () => Promise<PageBench>) {
  let bench: PageBench;
  // The function travels as source text, so it sees only base and given, and no variable of the
  // test around it. What is given must survive JSON.
  const inPage = <Result, Given = undefined>(work: (base: Entry, given: Given) => Result, given?: Given) =>
    bench.page.evaluate(`(${work})(globalThis.base, ${JSON.stringify(given)})`) as Promise<Awaited<Result>>;
  const at = (selector: string) => bench.page.locator(selector);
  const load = () => bench.load(BODY);

  beforeAll(async () => {
    bench = await start();
  }, 60_000);
  // When start fails, bench is still unset, and the question mark keeps a second error from
  // covering the first.
  afterAll(() => bench?.stop());
  beforeEach(async () => {
    await load();
    await inPage((base) => base.startSettings());
  });

  return {
    inPage,
    at,
    load,
    // A function, because there is no bench yet when this object is returned.
    bench: () => bench,
    calls: (member: string) => bench.calls(member),
    press: (key: string) => bench.page.keyboard.press(key),
    textOf: (selector: string) => expect.poll(async () => (await at(selector).allInnerTexts()).join("|")),
    focused: () => expect.poll(() => bench.page.evaluate(() => document.activeElement?.id)),
    /** Lets a member give this answer from now on. */
    answer: (member: keyof Entry["main"]["answers"], answer: unknown) =>
      inPage(
        (base, given) => {
          base.main.answers[given.member] = () => given.answer;
        },
        { member, answer },
      ),
    async open(pageId: string) {
      await inPage((base, id) => base.settings.openSettingsPage(id), pageId);
      await at(".settings-body").waitFor();
    },
    async choose(selectId: string, value: string) {
      await at(`#${selectId}CustomButton`).click();
      await at(`.tovix-select-menu:popover-open [data-value="${value}"]`).click();
    },
  };
}
