import type { Page } from "playwright-core";
import { errorText } from "../../base/index.ts";
import {
  type Candidate,
  describePage,
  heldBy,
  markPressable,
  PRESSABLE_ATTRIBUTE,
} from "../in-page/controls.ts";
import type { Sending, Traffic } from "./traffic.ts";

const CONTROLS =
  "a[href], button, [role=button], [role=tab], [role=menuitem], input:not([type=hidden]), select, textarea";
const INTERACTIVE = `${CONTROLS}, [${PRESSABLE_ATTRIBUTE}]`;
const ERRORS = ".error, .ant-form-item-explain-error, .el-form-item__error";
const SUCCESSES = ".success, .ant-message-success, [role=status]";
const TEXT_CHARS = 3000;
const FEEDBACK_CHARS = 200;
const NEWS_CHARS = 600;
const MOST_LOOKS = 3;
const ACTION_LIMIT = { timeout: 8000 };

export interface PageObservation {
  readonly url: string;
  readonly title: string;
  readonly candidates: readonly Candidate[];
  readonly text: string;
  readonly lines: readonly string[];
  /** What its fields hold, and how its parts are marked. */
  readonly held: string;
}

export interface Feedback {
  readonly error: string;
  readonly success: string;
  /** What the page says in a window of the browser, and what stands on it that did not before. */
  readonly news?: string;
  readonly sent?: readonly Sending[];
}

async function look(page: Page): Promise<PageObservation> {
  await page.evaluate(markPressable, { controls: CONTROLS, attribute: PRESSABLE_ATTRIBUTE });
  const { candidates, lines } = await page.locator(INTERACTIVE).evaluateAll(describePage);
  return {
    url: page.url(),
    title: await page.title().catch(() => ""),
    candidates,
    // Many pages renew a hidden token each time, which is no progress.
    held: await page.locator("input:not([type=hidden]), select, textarea").evaluateAll(heldBy),
    text: lines.join("\n").slice(0, TEXT_CHARS),
    lines,
  };
}

/** What the page says, without marking its elements anew. Nothing while it leads on to another one. */
export const linesOf = (page: Page): Promise<readonly string[]> =>
  page
    .locator(INTERACTIVE)
    .evaluateAll(describePage)
    .then(
      ({ lines }) => lines,
      () => [],
    );

/** A page may lead on to another one just while it is looked at. */
export async function observePage(page: Page): Promise<PageObservation> {
  for (let looks = 1; ; looks++) {
    try {
      return await look(page);
    } catch (error) {
      if (looks === MOST_LOOKS) throw error;
      await page.waitForLoadState("load", ACTION_LIMIT).catch(() => undefined);
    }
  }
}

/** The page may have changed while the model thought, and the guardrails have judged only the element that was seen. */
async function performAction(page: Page, candidate: Candidate, type: string, value: string): Promise<void> {
  const elements = page.locator(INTERACTIVE);
  const { candidates } = await elements.evaluateAll(describePage);
  const now = candidates.find(({ i }) => i === candidate.i);
  if (JSON.stringify(now) !== JSON.stringify(candidate)) throw new Error("element no longer present");
  const element = elements.nth(candidate.i);
  if (type === "fill") return element.fill(value, ACTION_LIMIT);
  // A plain text matches an option's label as well as its value.
  if (type === "select") return void (await element.selectOption(value, ACTION_LIMIT));
  await element.click(ACTION_LIMIT);
}

async function noticesOf(page: Page, selector: string): Promise<string[]> {
  const texts = await page
    .locator(selector)
    .allInnerTexts()
    .catch(() => []);
  return texts.map((text) => text.trim()).filter(Boolean);
}

/** What stood there before the action says nothing about it. */
export async function actAndCaptureFeedback(
  page: Page,
  traffic: Traffic,
  seen: PageObservation,
  { candidate, type, value }: { candidate: Candidate; type: string; value: string },
): Promise<Feedback> {
  const before = await noticesOf(page, SUCCESSES);
  const [sendings, dialogs] = [traffic.sendings.length, traffic.dialogs.length];
  let error = "";
  try {
    await performAction(page, candidate, type, value);
    if (type !== "fill") await traffic.settle(page);
  } catch (thrown) {
    // The library's further lines repeat the value that was to be typed.
    error = errorText(thrown).replace(/\n.*/s, "");
  }
  const after = await observePage(page).catch(() => seen);
  const news = [
    ...traffic.dialogs.slice(dialogs),
    ...after.lines.filter((line) => !seen.lines.includes(line)),
  ];
  const sent = traffic.sendings.slice(sendings);
  const joined = (notices: string[]) => notices.join(" | ").slice(0, FEEDBACK_CHARS);
  return {
    error: error || joined(await noticesOf(page, ERRORS)),
    success: joined((await noticesOf(page, SUCCESSES)).filter((notice) => !before.includes(notice))),
    ...(news.length > 0 && { news: news.join(" | ").slice(0, NEWS_CHARS) }),
    ...(sent.length > 0 && { sent }),
  };
}
