export interface FlagNames {
  /** Each is followed by its value, and may be repeated. */
  readonly values: readonly string[];
  readonly switches?: readonly string[];
  /** Other spellings, each with the name that it stands for. */
  readonly aliases?: Readonly<Record<string, string>>;
  readonly ignoreUnknown?: boolean;
}

/** Names are written without their two hyphens. */
export interface Flags {
  has(name: string): boolean;
  /** The last value, or the empty text. */
  text(name: string): string;
  required(name: string): string;
  all(name: string): string[];
  /** 0 when the flag is absent or no number. */
  number(name: string): number;
}

export function readFlags(args: readonly string[], names: FlagNames): Flags {
  const given = new Map<string, string[]>();
  const rest = [...args];
  for (let arg = rest.shift(); arg !== undefined; arg = rest.shift()) {
    const written = arg.startsWith("--") ? arg.slice(2) : "";
    const name = names.aliases?.[written] ?? written;
    if (names.values.includes(name)) given.set(name, [...(given.get(name) ?? []), rest.shift() ?? ""]);
    else if (names.switches?.includes(name)) given.set(name, []);
    else if (!names.ignoreUnknown) throw new Error(`Unknown argument: ${arg}`);
  }
  const text = (name: string) => given.get(name)?.at(-1) ?? "";
  return {
    has: (name) => given.has(name),
    text,
    required(name) {
      if (!text(name)) throw new Error(`Missing --${name}`);
      return text(name);
    },
    all: (name) => given.get(name) ?? [],
    number: (name) => (Number.isFinite(Number(text(name))) ? Number(text(name)) : 0),
  };
}
