import { recordsOf } from "../../../shared/values/index.ts";
import type { MemoryCandidate } from "./scene-memory.ts";

/** Lets a model say what to remember of a turn. A turn passes no extractor, and so pays for no second request. */
export async function extractSceneFacts(
  turnText: string,
  extractor?: (turnText: string) => Promise<unknown>,
): Promise<MemoryCandidate[]> {
  const found = extractor && turnText ? await extractor(turnText) : [];
  return recordsOf(found).filter(({ kind, text }) => typeof kind === "string" && typeof text === "string");
}
