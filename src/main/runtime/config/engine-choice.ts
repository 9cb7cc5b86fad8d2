import { recordDocument } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";

export type EngineId = "opencode";

export const SUPPORTED_ENGINES: readonly EngineId[] = ["opencode"];
export const DEFAULT_ENGINE: EngineId = "opencode";

export interface PublicEngineList {
  readonly engine: EngineId;
  readonly supported: readonly EngineId[];
  readonly defaultEngine: EngineId;
  /** What `TOVIX_ENGINE` asks for, or null when it is not set. */
  readonly envOverride: EngineId | null;
}

const settings = recordDocument(() => userDataPath("engine-settings.json"));

let stored: EngineId | undefined;

const supported = (id: unknown) => SUPPORTED_ENGINES.find((engine) => engine === id);

/** The engine of that name in any spelling; the default for a name that nobody knows. */
export function normalizeEngine(value: unknown): EngineId {
  return (
    supported(
      String(value ?? "")
        .trim()
        .toLowerCase(),
    ) ?? DEFAULT_ENGINE
  );
}

export function getEngine(): EngineId {
  return envOverride() ?? storedEngine();
}

/** Throws when the choice cannot be stored. */
export function setEngine(id: unknown): { ok: true; engine: EngineId } {
  const engine = normalizeEngine(id);
  settings.write({ engine });
  stored = engine;
  return { ok: true, engine };
}

export function listEnginesPublic(): PublicEngineList {
  return {
    engine: getEngine(),
    supported: SUPPORTED_ENGINES,
    defaultEngine: DEFAULT_ENGINE,
    envOverride: envOverride(),
  };
}

function envOverride(): EngineId | null {
  const wanted = process.env.TOVIX_ENGINE;
  return wanted ? normalizeEngine(wanted) : null;
}

function storedEngine(): EngineId {
  stored ??= supported(settings.readOr({}).engine) ?? DEFAULT_ENGINE;
  return stored;
}
