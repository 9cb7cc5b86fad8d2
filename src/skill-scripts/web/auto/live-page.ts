import type { Page } from "playwright-core";
import {
  type Candidate,
  describeElements,
  heldBy,
  markPressable,
  PRESSABLE_ATTRIBUTE,
} from "../in-page/controls.ts";

const CONTROLS =
  "a[href], button, [role=button], [role=tab], [role=menuitem], input:not([type=hidden]), select, textarea";
const INTERACTIVE = `${CONTROLS}, [${PRESSABLE_ATTRIBUTE}]`;
const ERRORS = "[role=alert], .error, .ant-form-item-explain-error, .el-form-item__error";
const SUCCESSES = ".success, .ant-message-success, [role=status]";
const TEXT_CHARS = 1500;
const FEEDBACK_CHARS = 200;
const ACTION_LIMIT = { timeout: 8000 };

export interface PageObservation {
  readonly url: string;
  readonly title: string;
  readonly candidates: readonly Candidate[];
  readonly text: string;
  /** What its fields hold, which no model is told. */
  readonly held: string;
}

export interface Feedback {
  readonly error: string;
  readonly success: string;
}

export async function observePage(page: Page): Promise<PageObservation> {
  await page.evaluate(markPressable, { controls: CONTROLS, attribute: PRESSABLE_ATTRIBUTE });
  const elements = await page.locator(INTERACTIVE).evaluateAll(describeElements);
  return {
    url: page.url(),
    title: await page.title().catch(() => ""),
    candidates: elements.filter(({ visible, name, tag }) => visible && (name || tag === "select")),
    held: await page.locator("input, select, textarea").evaluateAll(heldBy),
    text: (await page.innerText("body", ACTION_LIMIT).catch(() => "")).slice(0, TEXT_CHARS),
  };
}

/** The page may have changed while the model thought, and the guardrails have judged only the element that was seen. */
async function performAction(page: Page, candidate: Candidate, type: string, value: string): Promise<void> {
  const elements = page.locator(INTERACTIVE);
  const now = (await elements.evaluateAll(describeElements))[candidate.i];
  if (JSON.stringify(now) !== JSON.stringify(candidate)) throw new Error("element no longer present");
  const element = elements.nth(candidate.i);
  if (type === "fill") return element.fill(value, ACTION_LIMIT);
  // A plain text matches an option's label as well as its value.
  if (type === "select") return void (await element.selectOption(value, ACTION_LIMIT));
  await element.click(ACTION_LIMIT);
  await page.waitForLoadState("networkidle", ACTION_LIMIT).catch(() => undefined);
}

async function noticesOf(page: Page, selector: string): Promise<string[]> {
  const texts = await page
    .locator(selector)
    .allInnerTexts()
    .catch(() => []);
  return texts.map((text) => text.trim()).filter(Boolean);
}

/** A success notice that stood there before the action says nothing about it. */
export async function actAndCaptureFeedback(
  page: Page,
  candidate: Candidate,
  type: string,
  value: string,
): Promise<Feedback> {
  const before = await noticesOf(page, SUCCESSES);
  await performAction(page, candidate, type, value);
  const joined = (notices: string[]) => notices.join(" | ").slice(0, FEEDBACK_CHARS);
  return {
    error: joined(await noticesOf(page, ERRORS)),
    success: joined((await noticesOf(page, SUCCESSES)).filter((notice) => !before.includes(notice))),
  };
}
