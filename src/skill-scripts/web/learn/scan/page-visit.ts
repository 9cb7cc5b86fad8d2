/*
 * Opens one address in the tab and sorts the outcome into a page that was read, a failure, or a
 * request for a login. What the tab throws comes back as a result too, so a caller branches on the
 * kind instead of catching.
 */
import { errorText } from "../../../base/index.ts";
import type { FailedPageRecord } from "../../model/index.ts";
import { withoutSecrets } from "../common/secrets.ts";
import { compactText } from "../common/texts.ts";
import type { ReadPage } from "./page-record.ts";
import { ErrorStatus, LeftSystem, type ScanTab } from "./scan-tab.ts";
import { detectAuthWall, SIGN_IN_ROUTE } from "./sign-in-wall.ts";

export interface LoginRequest {
  readonly kind: "asksForLogin";
  /**
   * Holds the whole page record plus the error when a page that loaded turns out to be a sign-in
   * wall, but just address, error and detail when opening threw.
   */
  readonly record: FailedPageRecord;
  readonly why: string;
}

export type Visit =
  | { readonly kind: "read"; readonly page: ReadPage }
  | { readonly kind: "failed"; readonly record: FailedPageRecord }
  | LoginRequest;

/** Without a session nothing counts as asking for a login: a sign-in page is then a page like any other. */
export async function visitPage(
  tab: Pick<ScanTab, "open">,
  address: string,
  hasSession: boolean,
): Promise<Visit> {
  try {
    const page = await tab.open(address);
    const why = hasSession && detectAuthWall(page);
    return why
      ? { kind: "asksForLogin", record: { ...page.record, error: "AUTH_NOT_RESTORED" }, why }
      : { kind: "read", page };
  } catch (error) {
    const url = withoutSecrets(address);
    // Decided before the sign-in check, so a timeout counts as a plain failure even with a
    // session.
    if (error instanceof Error && error.name === "TimeoutError")
      return { kind: "failed", record: { url, error: "TIMEOUT" } };
    // The library's message goes on with a log, and names the whole address.
    const detail = compactText(
      errorText(error)
        .replace(/\n.*/s, "")
        .replace(/https?:\S+/g, withoutSecrets),
      240,
    );
    // Among error statuses 401 alone counts here; a 500, for example, stays a PAGE_ERROR.
    const isTurnedAway =
      error instanceof LeftSystem || (error instanceof ErrorStatus && error.status === 401);
    return hasSession && isTurnedAway
      ? {
          kind: "asksForLogin",
          record: { url, error: "AUTH_NOT_RESTORED", detail },
          why: `${SIGN_IN_ROUTE} ${detail}`,
        }
      : { kind: "failed", record: { url, error: "PAGE_ERROR", detail } };
  }
}
