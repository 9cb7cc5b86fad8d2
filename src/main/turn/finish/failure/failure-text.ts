import { isPlainRecord } from "../../../base/index.ts";
import { firstUnits } from "../../../engine-text/index.ts";
import { scrubVendorNames } from "../../../runtime/policy/index.ts";
import type { TurnState } from "../../model/index.ts";
import { joinLines, recordOrEmpty } from "./values.ts";

const MAX_DETAIL_CHARS = 260;

const TELLS_OF_FAILURE = /error|fail|denied|timeout/i;

/** What an engine event says went wrong; "" when it says nothing. */
export function failureTextFromProcessEvent(entry: unknown): string {
  const { rawType, rawSubtype, event: engineEvent, actions } = recordOrEmpty(entry);
  const event = recordOrEmpty(engineEvent);
  const type = rawType || event.type;
  const subtype = String(rawSubtype || event.subtype || "");
  const isError = subtype.startsWith("error");
  const notices = (Array.isArray(actions) ? actions : []).map(({ notice }) => recordOrEmpty(notice));
  return joinLines(
    event.error,
    Array.isArray(event.errors) && event.errors.join("\n"),
    (isError || type === "error") && event.message,
    isError && subtype,
    ...notices.flatMap(({ detail, message }) => [detail, message]),
  );
}

/** Only warnings count, and notices whose code names a failure. */
export function failureTextFromNoticeEvent(entry: unknown): string {
  const given = recordOrEmpty(entry);
  const notice = recordOrEmpty(given.payload).notice ?? given.notice ?? given.payload ?? given;
  if (!isPlainRecord(notice)) return "";
  const { level, code, detail, message } = notice;
  return level === "warning" || TELLS_OF_FAILURE.test(String(code ?? ""))
    ? joinLines(detail, message, code)
    : "";
}

/** What the turn last said of a failure, in its events and in its notices. */
export function collectFailureTextFromState(state: Pick<TurnState, "processEvents" | "notices">): string {
  return joinLines(
    newestText(state.processEvents, failureTextFromProcessEvent),
    newestText(state.notices, failureTextFromNoticeEvent),
  );
}

function newestText(entries: readonly unknown[], textOf: (entry: unknown) => string): string {
  for (let index = entries.length - 1; index >= 0; index -= 1) {
    const text = textOf(entries[index]);
    if (text) return text;
  }
  return "";
}

export const compactFailureDetail = (raw: string): string => cut(scrubVendorNames(raw), MAX_DETAIL_CHARS);

/** The text on one line, with a mark where it was cut. */
export function cut(text: string, length: number): string {
  const line = text.replace(/\s+/g, " ").trim();
  return line.length > length ? `${firstUnits(line, length)}…` : line;
}
