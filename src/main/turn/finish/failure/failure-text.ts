import type { ProcessEventPayload, TurnNotice } from "../../../../shared/records/index.ts";
import { firstUnits, oneLine } from "../../../../shared/values/index.ts";
import { scrubVendorNames } from "../../../runtime/index.ts";
import type { TurnState } from "../../model/index.ts";
import { joinLines } from "./values.ts";

const MAX_DETAIL_CHARS = 260;

const TELLS_OF_FAILURE = /error|fail|denied|timeout/i;

/** What an engine event says went wrong; "" when it says nothing. */
export function failureTextFromProcessEvent(entry: ProcessEventPayload): string {
  const { rawType, rawSubtype, event = {}, actions = [] } = entry;
  const type = rawType || event.type;
  const subtype = String(rawSubtype || event.subtype || "");
  const isError = subtype.startsWith("error");
  return joinLines(
    event.error,
    Array.isArray(event.errors) && event.errors.join("\n"),
    (isError || type === "error") && event.message,
    isError && subtype,
    ...actions.flatMap(({ notice }) => [notice?.detail, notice?.message]),
  );
}

/** Only warnings count, and notices whose code names a failure. */
export function failureTextFromNoticeEvent({ payload }: TurnNotice): string {
  const { level, code, detail, message } = payload.notice;
  return level === "warning" || TELLS_OF_FAILURE.test(code) ? joinLines(detail, message, code) : "";
}

/** What the turn last said of a failure, in its events and in its notices. */
export function collectFailureTextFromState(state: Pick<TurnState, "processEvents" | "notices">): string {
  return joinLines(
    newestText(state.processEvents, failureTextFromProcessEvent),
    newestText(state.notices, failureTextFromNoticeEvent),
  );
}

function newestText<Entry>(entries: readonly Entry[], read: (entry: Entry) => string): string {
  for (const entry of entries.toReversed()) {
    const text = read(entry);
    if (text) return text;
  }
  return "";
}

export const compactFailureDetail = (raw: string): string => cut(scrubVendorNames(raw), MAX_DETAIL_CHARS);

/** The text on one line, with a mark where it was cut. */
export function cut(text: string, length: number): string {
  const line = oneLine(text);
  return line.length > length ? `${firstUnits(line, length)}…` : line;
}
