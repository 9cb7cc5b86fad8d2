import TABLE from "./pack-specs.json" with { type: "json" };

/** Paths are relative to the pack's folder. */
export interface PackSpec {
  readonly id: string;
  readonly label: string;
  readonly description: string;
  readonly sizeEstimate: string;
  readonly pathEntries?: readonly string[];
  readonly envEntries?: Readonly<Record<string, string>>;
  /** The pack holds Python libraries, and is of no use without a Python runtime. */
  readonly pythonPath?: boolean;
  /** The higher one comes first on Python's search path. */
  readonly pythonPathPriority?: number;
  /** Python source that fails when the pack does not work. */
  readonly probe?: string;
  readonly installKind?: string;
  /** A machine that has all of these programs needs no pack. */
  readonly hostPrograms?: readonly string[];
  /** Attachments that only this pack can open. */
  readonly extensions?: readonly string[];
  /** Skills that do not work without it. */
  readonly skills?: readonly string[];
  readonly health?: {
    readonly kind?: string;
    readonly executables?: readonly { readonly name: string; readonly args: readonly string[] }[];
    readonly nodeModule?: string;
  };
}

export const PACK_SPECS: Readonly<Record<string, PackSpec>> = Object.fromEntries(
  Object.entries(TABLE).map(([id, spec]) => [id, { id, ...spec }]),
);

export const packSpec = (id: string): PackSpec | undefined =>
  Object.hasOwn(PACK_SPECS, id) ? PACK_SPECS[id] : undefined;

export const runtimePackIdsForSkills = (skillIds: readonly string[]): string[] =>
  Object.values(PACK_SPECS)
    .filter(({ skills = [] }) => skills.some((skill) => skillIds.includes(skill)))
    .map(({ id }) => id);
