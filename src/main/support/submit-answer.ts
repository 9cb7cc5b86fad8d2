import type { SubmitAnswer } from "../../shared/channels/index.ts";
import type { ServiceResult } from "../service/index.ts";

export function submitAnswerOf(result: ServiceResult, fallbackError: string): SubmitAnswer {
  if (result.ok) {
    const { ok, id } = result.json;
    // A proxy's or a maintenance page answers 200 too, and has taken nothing.
    return ok === true || id ? { ok: true, id: id ? String(id) : null } : { ok: false, error: fallbackError };
  }
  const { error, detail } = result;
  return { ok: false, error: error || fallbackError, ...(detail && { detail }) };
}
