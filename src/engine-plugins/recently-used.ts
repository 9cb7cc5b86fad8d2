/** A map that forgets what was used longest ago: an engine lives long and serves many conversations. */
export class RecentlyUsed<Value> {
  readonly #entries = new Map<string, Value>();
  readonly #capacity: number;
  readonly #create: () => Value;

  constructor(capacity: number, create: () => Value) {
    this.#capacity = capacity;
    this.#create = create;
  }

  /** Makes the entry when there is none. */
  use(key: string): Value {
    const value = this.#entries.get(key) ?? this.#create();
    this.#entries.delete(key);
    this.#entries.set(key, value);
    const [oldest = key] = this.#entries.keys();
    if (this.#entries.size > this.#capacity) this.#entries.delete(oldest);
    return value;
  }
}
