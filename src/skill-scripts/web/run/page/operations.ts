/*
 * Runs the operations of a plan against a live browser page. PAGE_STEPS maps an operation's kind
 * to a function that takes the run, the operation and the earlier answers, and works through
 * Playwright. Steps on a control share onElement, which finds the element, counts a write, acts,
 * and only then logs. What the steps yield goes into shared state of the run: events and extracted
 * texts into its sinks, file paths into `screenshots`, begun writes into `writes.begun`.
 */
import path from "node:path";
import type { Locator, Page, Response } from "playwright-core";
import { isUrlAllowed } from "../../../../shared/web-systems/index.ts";
import { transportRulesOf } from "../api/exchange.ts";
import { execApiRequest } from "../api/request.ts";
import { textForm } from "../plan/bindings.ts";
import { isWrite, type OperationKind, type PlanOperation } from "../plan/operation.ts";
import { OperationError, type Run, targetDescriptor, waitAsPlanned } from "../run.ts";
import { locatorFor } from "./locate.ts";
import { transportThrough } from "./network.ts";

const ELEMENT_LIMIT_MS = 15_000;
const WAIT_LIMIT_MS = 30_000;
const EXTRACT_CHARS = 6000;

export interface PageRun extends Run {
  readonly page: Page;
  readonly screenshots: string[];
}

/** `earlier` are the answers since the previous operation began: that to a click often comes before the wait for it. */
type Step = (run: PageRun, operation: PlanOperation, earlier: readonly Response[]) => Promise<unknown>;

/**
 * A `timeoutMs` of 0 counts as not given, because Playwright would take a zero timeout as no limit
 * at all.
 */
const elementLimit = ({ timeoutMs }: PlanOperation) => ({ timeout: timeoutMs || ELEMENT_LIMIT_MS });
const waitLimit = ({ timeoutMs }: PlanOperation) => ({ timeout: timeoutMs || WAIT_LIMIT_MS });

const tell = ({ sinks }: Run, operation: PlanOperation, members: object = {}) =>
  sinks.events.push({ type: operation.type, target: targetDescriptor(operation), ...members });

function beginWrite({ writes }: Run, operation: PlanOperation): void {
  if (isWrite(operation)) writes.begun++;
}

async function onElement(
  run: PageRun,
  operation: PlanOperation,
  act: (element: Locator) => Promise<unknown>,
  members = {},
) {
  const element = await locatorFor(run.page, operation, elementLimit(operation).timeout);
  // Counted after the element is found but before the act: a missing element leaves no write
  // begun, while a click that fails halfway does count.
  beginWrite(run, operation);
  await act(element);
  tell(run, operation, members);
}

/**
 * An exact `url` goes before `urlContains`, and that before `urlPattern`. With none of them the
 * empty pattern fits every address.
 */
function fitsUrl(address: string, { url, urlContains, urlPattern = "" }: PlanOperation): boolean {
  if (url) return address === url;
  return urlContains ? address.includes(urlContains) : new RegExp(urlPattern).test(address);
}

/**
 * An empty text is still a value to select. `index` serves only when there is neither a value nor
 * a label.
 */
function optionOf({ value, optionLabel, index }: PlanOperation) {
  if (value !== undefined) return { value: textForm(value) };
  return optionLabel ? { label: optionLabel } : { index };
}

const innerText = ({ page }: PageRun, operation: PlanOperation) =>
  page.locator(operation.selector ?? "body").innerText(elementLimit(operation));

/**
 * The Record over OperationKind makes the type check fail for a new kind until it has a step here.
 */
export const PAGE_STEPS: Readonly<Record<OperationKind, Step>> = {
  apiRequest: (run, op) =>
    execApiRequest(run, transportThrough(run.page.context(), transportRulesOf(run)), op),
  wait: waitAsPlanned,
  click: (run, op) => onElement(run, op, (element) => element.click(elementLimit(op))),
  check: (run, op) => onElement(run, op, (element) => element.check(elementLimit(op))),
  uncheck: (run, op) => onElement(run, op, (element) => element.uncheck(elementLimit(op))),
  fill: (run, op) =>
    onElement(run, op, (element) => element.fill(textForm(op.value ?? ""), elementLimit(op)), {
      redacted: true,
    }),
  select: (run, op) =>
    onElement(run, op, (element) => element.selectOption(optionOf(op), elementLimit(op)), { redacted: true }),

  upload(run, op) {
    // A relative file counts from the terminal's working directory. An absolute one stays as it
    // is.
    const files = (op.files ?? []).map((file) => path.resolve(run.terminal.cwd, file));
    return onElement(run, op, (element) => element.setInputFiles(files, elementLimit(op)), {
      fileCount: files.length,
    });
  },

  async goto(run, op) {
    beginWrite(run, op);
    await run.page.goto(op.url ?? "", { waitUntil: "domcontentloaded", ...waitLimit(op) });
    // The address logged is the one after redirects, so it may differ from `op.url`.
    run.sinks.events.push({ type: "goto", url: run.page.url() });
  },

  async press(run, op) {
    // The key goes to whatever has the focus, so an earlier step must have put the focus in place.
    beginWrite(run, op);
    await run.page.keyboard.press(op.key ?? "");
    run.sinks.events.push({ type: "press", key: op.key });
  },

  async waitForUrl({ page, sinks }, op) {
    await page.waitForURL(({ href }) => fitsUrl(href, op), waitLimit(op));
    sinks.events.push({ type: "waitForUrl", url: page.url() });
  },

  async waitForText(run, op) {
    const { selector, text = "", exact } = op;
    // `exact` counts only without a selector.
    const matches = selector
      ? run.page.locator(selector, { hasText: text })
      : run.page.getByText(text, { exact });
    await matches.first().waitFor({ state: "visible", ...waitLimit(op) });
    tell(run, op);
  },

  async waitForResponse(run, op, earlier) {
    const fits = (answer: Response) =>
      isUrlAllowed(answer.url(), run.plan.allowedDomains) &&
      (!op.method || answer.request().method() === op.method.toUpperCase()) &&
      (!op.status || answer.status() === op.status) &&
      fitsUrl(answer.url(), op);
    // Playwright's wait sees only answers that come after it starts. Without the look back, a
    // quick answer would leave this step waiting until its timeout.
    if (!earlier.some(fits)) await run.page.waitForResponse(fits, waitLimit(op));
    tell(run, op);
  },

  async assertText(run, op) {
    // The text is read once and not polled, so text that loads late needs a waitForText before
    // this step. Case matters in the comparison.
    if (!(await innerText(run, op)).includes(op.text ?? ""))
      throw new OperationError("ASSERT_TEXT_FAILED", `Expected text was not found: ${op.text}`);
    tell(run, op);
  },

  async extract(run, op) {
    const text = (await innerText(run, op)).slice(0, op.maxChars || EXTRACT_CHARS);
    run.sinks.extracted.push({ label: op.label ?? op.selector ?? "page", text });
  },

  async screenshot({ page, terminal, screenshots }, op) {
    const file = path.resolve(terminal.cwd, op.path ?? `web-connector-${terminal.now()}.png`);
    await page.screenshot({ path: file, fullPage: op.fullPage === true });
    screenshots.push(file);
  },
};
