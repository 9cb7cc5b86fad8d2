/*
 * Finds the element that an operation means by trying several descriptions in turn.
 * buildLocatorCandidates lists them with a waiting time each, and locatorFor returns the first
 * that shows up in time, or throws LOCATOR_NOT_FOUND.
 */
import type { Locator, Page } from "playwright-core";
import type { OperationFields, PlanOperation } from "../plan/operation.ts";
import { OperationError, targetDescriptor } from "../run.ts";

const WAIT_FOR_OWN_MS = 2500;
const WAIT_FOR_FALLBACK_MS = 1200;

type Role = Parameters<Page["getByRole"]>[0];

function buildLocatorCandidates(page: Page, fields: OperationFields, waitMs: number): [Locator, number][] {
  // Unlike a choice of one field, each field given adds its own locator, from the selector down to
  // the plain text. Nested candidates follow after all of these.
  const { selector, testId, role, name, label, placeholder, text, exact, candidates = [] } = fields;
  const own = [
    selector && page.locator(selector),
    testId && page.getByTestId(testId),
    // A role that does not exist matches nothing.
    role && page.getByRole(role as Role, { name: name ?? text ?? label, exact }),
    label && page.getByLabel(label, { exact }),
    placeholder && page.getByPlaceholder(placeholder, { exact }),
    text && page.getByText(text, { exact }),
  ];
  return [
    ...own.flatMap((locator): [Locator, number][] => (locator ? [[locator.first(), waitMs]] : [])),
    ...candidates.flatMap((candidate) => buildLocatorCandidates(page, candidate, WAIT_FOR_FALLBACK_MS)),
  ];
}

/** The first of the operation's candidates that becomes visible. A file field is mostly hidden behind a button. */
export async function locatorFor(page: Page, operation: PlanOperation, timeoutMs: number): Promise<Locator> {
  const state = operation.type === "upload" ? "attached" : "visible";
  for (const [locator, waitMs] of buildLocatorCandidates(page, operation, WAIT_FOR_OWN_MS)) {
    // The waits add up. With a selector, a text and one candidate with a single field, a limit of
    // 15000 gives 2500 + 2500 + 1200 = 6200 ms before the failure.
    const shown = locator.waitFor({ state, timeout: Math.min(timeoutMs, waitMs) }).then(() => true);
    if (await shown.catch(() => false)) return locator;
  }
  throw new OperationError("LOCATOR_NOT_FOUND", `No visible element matched ${targetDescriptor(operation)}`);
}
