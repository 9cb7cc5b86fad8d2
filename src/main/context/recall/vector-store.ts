import { fieldsOf, type LooseRecord, recordsOf, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, readJsonFile, sha256Hex, writeFileAtomic } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";

/* Files of vectors are caches: one that is lost or damaged is simply made again. */

export type Vector = readonly number[];

const log = getLogger("memory-vectors");

export const isVector = (value: unknown): value is Vector =>
  Array.isArray(value) && value.length > 0 && value.every(Number.isFinite);

/** From 0 to 1. Vectors of different sizes, as those of two models, have nothing in common. */
export function cosineSimilarity(one: Vector, other: Vector): number {
  if (one.length !== other.length) return 0;
  const dot = (left: Vector, right: Vector) =>
    left.reduce((sum, value, index) => sum + value * (right[index] ?? 0), 0);
  const similarity = dot(one, other) / Math.sqrt(dot(one, one) * dot(other, other));
  return similarity > 0 ? Math.min(1, similarity) : 0;
}

export const fileKey = (text: string): string => sha256Hex(text || "default").slice(0, 32);

const fileOf = (name: string) => userDataPath("memory-vector-index", `${name}.json`);

/** By entry key, in the stored order. */
export function readVectors(name: string, schemaVersion: number): Map<string, Vector> {
  const read = readJsonFile(fileOf(name));
  const stored = fieldsOf(read.state === "ok" ? read.value : null);
  const entries = stored.schemaVersion === schemaVersion ? recordsOf(stored.entries) : [];
  return new Map(
    entries.flatMap(({ key, vector }) => (isVector(vector) ? [[textOf(key), vector] as const] : [])),
  );
}

/** False when the file could not be written. */
export function writeVectors(name: string, content: LooseRecord): boolean {
  try {
    writeFileAtomic(fileOf(name), JSON.stringify(content), { isExpendable: true });
    return true;
  } catch (error) {
    log.warn("vectors not stored: %s", errorMessage(error));
    return false;
  }
}
