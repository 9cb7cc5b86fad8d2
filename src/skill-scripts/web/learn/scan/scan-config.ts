/*
 * Settles the command-line flags into the one configuration that a scan runs on, or refuses them
 * with a code. Scope is checked first, then the learning policy, and the source map is read last,
 * so the first check that fails decides which code the caller sees. Numeric limits are clamped
 * rather than refused.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { isUrl } from "../../../../shared/addresses/index.ts";
import { clamp, fieldsOf, listOf, textOf } from "../../../../shared/values/index.ts";
import { isUrlAllowed, normalizeAllowList, normalizeDomain } from "../../../../shared/web-systems/index.ts";
import { errorText, type Flags, Refusal, readJsonFile, type Terminal } from "../../../base/index.ts";
import type { LearningMode } from "../../model/index.ts";
import { normalizeUrl } from "../common/addresses.ts";
import { fileOf, type Scope } from "../common/scope.ts";
import { compactText } from "../common/texts.ts";
import { SOURCE_MAP_FILE } from "../common/work-files.ts";

const LEARNING_MODES: readonly LearningMode[] = ["contract-probe", "read-only", "test-lab"];
/**
 * Bounds the seeds only; `routeHintCount` may be higher.
 */
const MAX_SEED_ROUTES = 500;

/** What the records declare about the scan. The crawl and its safety rules are the same in every mode. */
export interface LearningPolicy {
  readonly learningMode: LearningMode;
  /**
   * Demanded in test-lab mode only, but kept in the other modes too when it is given.
   */
  readonly testEnvironment: string;
  /**
   * True exactly when the mode is test-lab, since `checkedPolicy` refuses both other combinations.
   */
  readonly allowMutatingLearning: boolean;
}

/** Files are absolute, and empty when none was named. */
export interface ScanConfig extends Scope, LearningPolicy {
  readonly maxPages: number;
  readonly timeoutMs: number;
  readonly headful: boolean;
  readonly interactiveReadonly: boolean;
  readonly sessionFile: string;
  readonly harFile: string;
  readonly outputFile: string;
  /**
   * Also set when no flag named it but a map was found beside the output, beside the HAR file or
   * in the working folder.
   */
  readonly sourceMapFile: string;
  /** What the model has said of links, for the next scan of the same learning. */
  readonly adviceFile: string;
  /** Paths without parameters that the system's scripts name. */
  readonly seedRoutes: readonly string[];
  /**
   * Counts the hints before filtering, so duplicates and routes with parameters are included.
   */
  readonly routeHintCount: number;
}

const refusal = (code: string, message: string, members: object = {}) =>
  new Refusal(code, { message, ...members });

function checkedScope(flags: Flags): Scope {
  const baseUrl = normalizeUrl(flags.text("base-url"), flags.text("base-url"));
  if (!/^https?:\/\//i.test(baseUrl) || !isUrl(baseUrl))
    throw refusal("INVALID_BASE_URL", "base URL must be http(s)");
  const allowedDomains = normalizeAllowList(flags.all("allowed-domain"));
  if (allowedDomains.length === 0)
    throw refusal("ALLOWLIST_REQUIRED", "at least one allowed domain is required");
  // `ScanTab` applies the same test to its own navigations, so opening a base outside the list
  // would end there in `LeftSystem`.
  if (!isUrlAllowed(baseUrl, allowedDomains))
    throw refusal("BASE_DOMAIN_NOT_ALLOWED", "base URL domain must be included in allowed domains", {
      baseDomain: normalizeDomain(baseUrl),
      allowedDomains,
    });
  return { baseUrl, allowedDomains };
}

function checkedPolicy(flags: Flags): LearningPolicy {
  // No mode given means read-only. Searching the list yields a typed `LearningMode`, or undefined
  // for a word that is not in it.
  const learningMode = LEARNING_MODES.find(
    (mode) => mode === (flags.text("learning-mode") || "read-only").trim(),
  );
  if (!learningMode)
    throw refusal("INVALID_LEARNING_MODE", `learning mode must be one of ['${LEARNING_MODES.join("', '")}']`);
  const testEnvironment = compactText(flags.text("test-environment"), 120);
  const allowMutatingLearning = flags.has("allow-mutating-learning");
  if (learningMode === "test-lab" && !(testEnvironment && allowMutatingLearning))
    throw refusal(
      "TEST_LAB_CONFIRMATION_REQUIRED",
      "test-lab learning requires --test-environment and --allow-mutating-learning.",
    );
  if (learningMode !== "test-lab" && allowMutatingLearning)
    throw refusal(
      "MUTATING_LEARNING_REQUIRES_TEST_LAB",
      "--allow-mutating-learning is only valid with --learning-mode test-lab.",
    );
  return { learningMode, testEnvironment, allowMutatingLearning };
}

async function readRouteHints(file: string): Promise<Pick<ScanConfig, "seedRoutes" | "routeHintCount">> {
  if (!file) return { seedRoutes: [], routeHintCount: 0 };
  // The second argument of `then` handles a failed read only; the refusal carries the shortened
  // cause as `detail`.
  const map = await readJsonFile(file).then(fieldsOf, (error) => {
    const detail = compactText(errorText(error), 240);
    throw refusal("INVALID_FRONTEND_SOURCE", "Could not read --frontend-source JSON.", { detail });
  });
  // A map that was found nearby is held to this as well, so an unsuitable one stops the scan
  // though no flag named it.
  if (map.ok !== true || map.kind !== "frontend-source-map")
    throw refusal(
      "INVALID_FRONTEND_SOURCE",
      "--frontend-source must be frontend_source_intelligence output.",
    );
  const routes = listOf(map.routeHints).map((hint) => compactText(textOf(fieldsOf(hint).path), 240));
  const plainRoutes = new Set(routes.filter((route) => route && !/\/:[a-z_]|[{}*]/i.test(route)));
  return { seedRoutes: [...plainRoutes].slice(0, MAX_SEED_ROUTES), routeHintCount: routes.length };
}

/** Rejects with a `Refusal`. */
export async function validateConfig(flags: Flags, terminal: Pick<Terminal, "cwd">): Promise<ScanConfig> {
  const checked = { ...checkedScope(flags), ...checkedPolicy(flags) };
  const [outputFile, harFile] = [fileOf(flags, "out", terminal), fileOf(flags, "har-path", terminal)];
  // The order is the precedence: output folder, HAR folder, working folder. Empty names are
  // filtered out first because `path.dirname("")` is `.`, which would add the folder of the
  // process.
  const folders = [...[outputFile, harFile].filter(Boolean).map(path.dirname), terminal.cwd];
  const mapNearby = folders.map((folder) => path.join(folder, SOURCE_MAP_FILE)).find(existsSync);
  const sourceMapFile = fileOf(flags, "frontend-source", terminal) || (mapNearby ?? "");
  // A page limit of 0.5 floors to 0 and so becomes the default 30, whereas -5 is clamped to 1 and
  // 120 to 100. Likewise a timeout of 0 becomes 30000 ms, but 500 becomes 1000.
  return {
    ...checked,
    maxPages: clamp(Math.floor(flags.number("max-pages")) || 30, 1, 100),
    timeoutMs: clamp(flags.number("timeout-ms") || 30_000, 1000, 60_000),
    headful: flags.has("headful"),
    interactiveReadonly: flags.has("interactive-readonly"),
    sessionFile: fileOf(flags, "storage-state", terminal),
    harFile,
    outputFile,
    sourceMapFile,
    adviceFile: fileOf(flags, "advice", terminal),
    ...(await readRouteHints(sourceMapFile)),
  };
}
