import {
  executableKey,
  type JsonObject,
  type JsonValue,
  stripExecutableKeys,
} from "../../plain-data/index.ts";
import type { CardMapping } from "../card-mapping.ts";
import { type Converter, int } from "./book-fields.ts";

/** Reads one object of a card's book, and reports each member once. The card's pointer must stand at the object. */
export class SourceReader {
  readonly #source: JsonObject;
  readonly #mapping: CardMapping;
  readonly #handled: Set<string>;

  /** `ownKeys` are never treated as unmapped, whether they are read or not. */
  constructor(source: JsonObject, mapping: CardMapping, ownKeys: readonly string[] = []) {
    this.#source = source;
    this.#mapping = mapping;
    this.#handled = new Set(ownKeys);
  }

  /** Undefined when the member is missing, and when it is unusable, which is reported. */
  read<Value extends JsonValue>(key: string, convert: Converter<Value>): Value | undefined {
    if (!Object.hasOwn(this.#source, key)) return undefined;
    this.#handled.add(key);
    this.#mapping.budget.consume();
    // Editors write null for a setting that was not made. Of a number it may also stand for a fraction.
    if (this.#source[key] === null && convert !== int) return undefined;
    const value = convert(this.#source[key]);
    this.#mapping.classify(value === undefined ? "ignoredInvalid" : "supported", key);
    return value;
  }

  /** Reports the members that were not read as inert, and answers those not `reserved`, without executable keys. */
  takeUnmapped(reserved: ReadonlySet<string> = new Set()): JsonObject {
    const kept: Record<string, JsonValue> = {};
    for (const [key, value] of Object.entries(this.#source)) {
      if (this.#handled.has(key) || executableKey(key)) continue;
      this.#mapping.budget.consume();
      this.#mapping.pointer.at(key, () => this.#mapping.classifyInert(value));
      if (!reserved.has(key)) kept[key] = stripExecutableKeys(value);
    }
    return kept;
  }
}
