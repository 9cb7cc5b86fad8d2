import type { SubmitAnswer } from "../../shared/channels/index.ts";
import type { ServiceResult } from "../service/index.ts";

export function submitAnswerOf(result: ServiceResult, fallbackError: string): SubmitAnswer {
  if (result.ok) return { ok: true, id: result.json.id ? String(result.json.id) : null };
  const { error, detail } = result;
  return { ok: false, error: error || fallbackError, ...(detail && { detail }) };
}
