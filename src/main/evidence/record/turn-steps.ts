import type { ToolRecord, TurnRecord } from "../../../shared/records/index.ts";
import { firstText, type LooseRecord } from "../../../shared/values/index.ts";
import { jsonText } from "../ledger/tool-outcome.ts";
import { maskedExcerpt } from "../text-forms.ts";

/* What the graph and the replay bundle of a turn both say of it. */

export type FinishedTurn = Pick<
  TurnRecord,
  "turnId" | "terminal" | "user" | "tools" | "fileChanges" | "artifacts" | "meta"
>;

const INPUT_KEYS = [
  "command",
  "cmd",
  "filePath",
  "file_path",
  "path",
  "query",
  "pattern",
  "url",
  "prompt",
  "description",
  "instructions",
];
const MAX_VALUE_CHARS = 240;
const MAX_PREVIEW_CHARS = 360;

/** Enough to know the call again. The whole input stands in the turn's record already. */
export function summarizedInput({ input = {} }: ToolRecord): LooseRecord {
  const entries = INPUT_KEYS.flatMap((key) => {
    const value = input[key] ?? null;
    return value === null ? [] : [[key, maskedExcerpt(firstText(value) || jsonText(value), MAX_VALUE_CHARS)]];
  });
  return entries.length > 0
    ? Object.fromEntries(entries)
    : { preview: maskedExcerpt(jsonText(input), MAX_PREVIEW_CHARS) };
}

export const handoffTitle = ({ input, name }: ToolRecord): string =>
  maskedExcerpt(firstText(input?.description, input?.prompt, name), MAX_VALUE_CHARS);

/** Empty without a gap. Advisory findings show as one, although the answer was accepted. */
export function evidenceGapOf({ meta: { evidenceGate } }: FinishedTurn): string {
  const advisories = evidenceGate?.advisoryReasons?.join(", ") ?? "";
  if (!evidenceGate || (evidenceGate.ok && !advisories)) return "";
  return evidenceGate.reason || advisories || "evidence gap";
}
