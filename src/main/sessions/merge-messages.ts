/*
 * Merges two message lists by counting keys, so that each key ends up as often as in the list that
 * repeats it more. Neither input is changed.
 */
import { fieldsOf } from "../../shared/values/index.ts";
import { sha256Hex } from "../base/index.ts";

/** The first list, then what the second holds beyond it: a message that either repeats stays repeated. */
export function mergeSessionMessages(first: readonly unknown[], second: readonly unknown[]): unknown[] {
  const merged = [...first];
  const held = new Map<string, number>();
  for (const message of first) count(held, sessionMessageMergeKey(message));
  const seen = new Map<string, number>();
  for (const message of second) {
    const key = sessionMessageMergeKey(message);
    // With A once in the first list and twice in the second, 1 <= 1 skips one and 2 > 1 adds the
    // other.
    if (count(seen, key) <= (held.get(key) ?? 0)) continue;
    merged.push(message);
    count(held, key);
  }
  return merged;
}

function count(counts: Map<string, number>, key: string): number {
  const next = (counts.get(key) ?? 0) + 1;
  counts.set(key, next);
  return next;
}

function sessionMessageMergeKey(value: unknown): string {
  const message = fieldsOf(value);
  // The id alone decides when there is one: differing content under the same id keeps the first
  // list's message.
  if (message.id) return `id:${String(message.id)}`;
  const identity = {
    role: message.role || "assistant",
    content: message.content || "",
    files: message.files || null,
    turnId: message.turnId || fieldsOf(message.record).turnId || null,
    timestamp: message.timestamp || null,
    failed: Boolean(message.failed),
  };
  return `fp:${sha256Hex(JSON.stringify(identity))}`;
}
