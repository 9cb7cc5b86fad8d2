/*
 * Turns what a check found, a code with optional parameters, into a complete check row, and
 * gathers the repairs that such rows name. Both read the same JSON table, so a finding's wording
 * changes there and not here.
 */
import type { DiagnosticCheck } from "../../shared/channels/index.ts";
import type { MessageParams } from "../../shared/values/index.ts";
import { errorMessage } from "../base/index.ts";
import table from "./findings.json" with { type: "json" };

export type CheckId = keyof typeof table.labels;
export type FindingCode = keyof typeof table.findings;

/** What a check found. Its status, its repair and its sentence for support stand in `findings.json`. */
export interface Finding {
  readonly code: FindingCode;
  readonly params?: MessageParams;
}

interface FindingRow {
  readonly status: string;
  readonly detail: string;
  readonly action?: string;
}

export const skippedBy = (code: FindingCode, error: unknown): Finding => ({
  code,
  params: { message: errorMessage(error) },
});

/**
 * A placeholder without a parameter becomes empty and the ends are trimmed: "Cannot read {path}"
 * without a path reads "Cannot read". A status other than error or warning counts as ok.
 */
export function checkOf(id: CheckId, { code, params = {} }: Finding): DiagnosticCheck {
  const { status, detail, action = "" }: FindingRow = table.findings[code];
  return {
    id,
    status: status === "error" || status === "warning" ? status : "ok",
    label: table.labels[id],
    detail: detail.replace(/\{(\w+)\}/g, (_, name: string) => String(params[name] ?? "")).trim(),
    action,
    code,
    params,
  };
}

/**
 * Walks the table and not the checks, so a repair that several checks name appears once per table
 * entry, in the table's order.
 */
export function recommendedActionsOf(checks: readonly DiagnosticCheck[]): { id: string; label: string }[] {
  return table.actions.filter(({ id }) => checks.some(({ action }) => action === id));
}
