/*
 * Walks a value depth first and throws at the first part that is not plain JSON data or exceeds a
 * limit. The nested functions share the path, the node count and the set of open containers, so
 * each call of assertBoundedData starts afresh. The caller's rules supply the limits and build the
 * errors.
 */
import { types } from "node:util";
import { DANGEROUS_KEYS, isBareRecord, storedMember } from "./json-value.ts";
import { codePointLength } from "./text.ts";

/** The limits of one kind of data, and the errors in which it tells a breach. */
export interface DataRules {
  /** Begins each message. */
  readonly noun: string;
  readonly stringChars: number;
  readonly dataDepth: number;
  /** Records and lists together. */
  readonly dataNodes: number;
  readonly dataArrayLength: number;
  invalidData(message: string, details: { path: string }): Error;
  /**
   * Must throw when actual exceeds limit, because the walk simply goes on once it returns.
   */
  assertAtMost(limitKind: string, limit: number, actual: number): void;
}

/** Accepts only bounded JSON data, without running any code of the value. What passed can be read freely. */
export function assertBoundedData(root: unknown, rules: DataRules): void {
  // Taken out of its object and called alone, so an implementation must not rely on this.
  const { noun, assertAtMost } = rules;
  // Holds just the containers between the root and the current value. An object met twice side by
  // side is accepted and counted twice; one met inside itself is a cycle.
  const ancestors = new Set<object>();
  const path: (string | number)[] = [];
  let nodes = 0;

  const invalid = (fault: string) =>
    rules.invalidData(`${noun} ${fault}`, { path: path.map((step) => `/${step}`).join("") });

  function walk(value: unknown): void {
    if (value === null || typeof value === "boolean") return;
    if (typeof value === "string") walkText(value);
    else if (typeof value === "object") walkContainer(value);
    else if (typeof value !== "number") throw invalid("data is not plain JSON data");
    else if (!Number.isFinite(value)) throw invalid("data contains a non-finite number");
  }

  function walkText(text: string): void {
    // The length in UTF-16 units is never below the number of code points, so the slower count is
    // needed only when the length is over the limit.
    if (text.length > rules.stringChars)
      assertAtMost("stringChars", rules.stringChars, codePointLength(text));
  }

  function walkContainer(container: object): void {
    // Comes before the other looks at the container, since those could run a proxy's traps.
    if (types.isProxy(container)) throw invalid("data must not contain Proxy objects");
    // The root has an empty path and depth 1. Checking before the descent also bounds the
    // recursion.
    assertAtMost("dataDepth", rules.dataDepth, path.length + 1);
    nodes += 1;
    assertAtMost("dataNodes", rules.dataNodes, nodes);
    if (ancestors.has(container)) throw invalid("data must not contain cycles");
    ancestors.add(container);
    if (Array.isArray(container)) walkList(container);
    else walkRecord(container);
    ancestors.delete(container);
  }

  function walkList(list: readonly unknown[]): void {
    // The length is checked first, so a huge sparse list is refused without stepping through it.
    assertAtMost("dataArrayLength", rules.dataArrayLength, list.length);
    for (let index = 0; index < list.length; index += 1) {
      path.push(index);
      const element = storedMember(list, index);
      if (!element) throw invalid("arrays must contain plain values");
      walk(element.value);
      path.pop();
    }
  }

  function walkRecord(record: object): void {
    if (!isBareRecord(record)) throw invalid("data must contain only plain objects");
    // Unlike Object.keys this also yields symbols and keys that are not enumerable, which are to
    // be refused and not overlooked.
    for (const key of Reflect.ownKeys(record)) {
      if (typeof key !== "string") throw invalid("data contains a symbol key");
      // Pushed before the key is checked, so that the error's path ends in the offending key.
      path.push(key);
      if (DANGEROUS_KEYS.has(key)) throw invalid("data contains a dangerous key");
      const member = storedMember(record, key);
      if (!member) throw invalid("properties must be enumerable data values");
      walk(member.value);
      path.pop();
    }
  }

  walk(root);
}
