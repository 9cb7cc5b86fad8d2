import { errorMessage, getLogger, isPlainRecord, readJsonFile, writeFileAtomic } from "../../base/index.ts";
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

const log = getLogger("engine-choice");
const settingsPath = () => userDataPath("engine-settings.json");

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

/** The choice holds until the application ends, also when it cannot be stored. */
export function setEngine(id: unknown): { ok: true; engine: EngineId } {
  const engine = normalizeEngine(id);
  stored = engine;
  try {
    writeFileAtomic(settingsPath(), JSON.stringify({ engine }, null, 2));
  } catch (error) {
    log.warn("engine choice not stored: %s", errorMessage(error));
  }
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
  if (!stored) {
    const file = readJsonFile(settingsPath());
    const wanted = file.state === "ok" && isPlainRecord(file.value) ? file.value.engine : undefined;
    stored = supported(wanted) ?? DEFAULT_ENGINE;
  }
  return stored;
}
