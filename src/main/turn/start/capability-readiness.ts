/*
 * Works out which runtime packs a request needs, has the absent ones prepared and reports how that
 * went. The main path plans from the request, compares the plan with the packs at hand, hands what
 * is left to the pack service and refreshes the engine's runtime when the result asks for it. The
 * advisory is a separate, synchronous look that yields a text for the model. Both entry points
 * turn a thrown error into a value, so a turn can start without the packs.
 */
import type { Attachment, TaskContract } from "../../../shared/records/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { CapabilityReadinessPlan } from "../../capabilities/index.ts";
import type { PackProgressEvent } from "../../runtime-packs/index.ts";
import type { TurnPolicy, TurnServices } from "../model/index.ts";

/** What the request needs installed. `text` tells the model. */
export interface DependencyAdvisory {
  readonly text: string;
  readonly requiredPackIds: readonly string[];
  readonly missingPackIds: readonly string[];
  readonly installingPackIds: readonly string[];
  /**
   * Admits whatever else the preflight result holds, since that result is spread in whole.
   */
  readonly [field: string]: unknown;
}

/** How ready the turn's abilities are: "baseline" says that nobody could tell. */
export type CapabilityReadinessTrace =
  | {
      /**
       * "degraded" also covers a runtime that could not be refreshed after its packs had been
       * prepared well.
       */
      readonly status: "ready" | "degraded";
      readonly requiredPackIds: readonly string[];
      readonly enhancementPackIds: readonly string[];
      readonly fallbackCapabilityIds: readonly string[];
      readonly recommendedSkillIds: readonly string[];
      readonly readyPackIds: readonly string[];
      readonly failedPackIds: readonly string[];
      readonly unavailablePackIds: readonly string[];
      /**
       * Set when the refresh failed. A preparation that merely came back not ok leaves it out.
       */
      readonly error?: string;
    }
  | { readonly status: "baseline"; readonly error: string };

export interface ReadinessQuestion {
  readonly sessionId: string;
  readonly turnId: string;
  readonly text: string;
  readonly files: readonly Attachment[];
  readonly taskContract: TaskContract | null;
  readonly turnPolicy: TurnPolicy;
  onProgress(event: PackProgressEvent): void;
}

type Services = Pick<TurnServices, "capabilities" | "runtimePacks" | "engine" | "evidence">;

const log = getLogger("turn-orchestrator");

export function buildDependencyAdvisoryForTurn(
  { runtimePacks }: Pick<TurnServices, "runtimePacks">,
  text: string,
  files: readonly Attachment[],
): DependencyAdvisory | null {
  try {
    const preflight = runtimePacks.preflightRuntimePacks({ text, files });
    const advisory = runtimePacks.buildRuntimePackAdvisory(preflight);
    // The preflight's fields are spread behind the text, so a field named `text` among them would
    // replace the advisory.
    return advisory ? { text: advisory, ...preflight } : null;
  } catch (error) {
    log.warn("runtime pack advisory failed open: %s", errorMessage(error));
    return null;
  }
}

/** Installs what the request needs and isn't there. Never rejects: without it the turn goes on, and says so. */
export async function prepareTurnCapabilityReadiness(
  services: Services,
  question: ReadinessQuestion,
): Promise<CapabilityReadinessTrace> {
  try {
    // The `await` is needed: a bare promise returned from here would reject past the catch, and
    // the caller would see the error.
    return await prepare(services, question);
  } catch (error) {
    log.warn("capability readiness failed open to baseline: %s", errorMessage(error));
    return { status: "baseline", error: errorMessage(error) };
  }
}

async function prepare(
  services: Services,
  { sessionId, turnId, text, files, taskContract, turnPolicy, onProgress }: ReadinessQuestion,
): Promise<CapabilityReadinessTrace> {
  const { capabilities, runtimePacks } = services;
  const intentContract = taskContract?.intentContract ?? null;
  const plan = capabilities.planCapabilityReadiness({ text, files, intentContract, turnPolicy });
  const found = capabilities.resolveCapabilityReadiness(plan, {
    // Most requests need none, and finding the installed ones searches the machine for programs.
    installedPackIds: plan.requiredPackIds?.length ? runtimePacks.installedRuntimePackIds() : new Set(),
    installingPackIds: runtimePacks.installingRuntimePackIds(),
    unavailablePackIds: new Set(),
  });
  // A pack may be both missing and installing; the set keeps it once, so ["python"] and ["python"]
  // give ["python"]. Packs still being installed count as unresolved, which keeps the turn from
  // being called ready too early.
  const unresolved = [...new Set([...found.missingRequiredPackIds, ...found.installingPackIds])];
  if (unresolved.length === 0) return traceOf(plan, "ready", { readyPackIds: found.readyPackIds });

  // Handed to the pack service as a callback, so the model is asked about a pack when that service
  // wants to know.
  const isNeeded = async (whatItDoes: string) => {
    const statement = `What the user asks for cannot be done well without a program for this: ${whatItDoes} (False when the request only speaks of such things, or is answered in words.)`;
    const attached_files = files.map((file) => file.name).join("\n");
    const question = { texts: { user_request: text, attached_files }, statements: [statement] };
    // No answer counts as yes: null becomes an empty list, and the default fills the absent first
    // entry.
    const [isTrue = true] = (await services.evidence.askYesOrNo(sessionId, question)) ?? [];
    return isTrue;
  };
  const prepared = await runtimePacks.prepare({ turnId, requiredPackIds: unresolved, onProgress, isNeeded });
  if (prepared.refreshRequired) {
    // Progress is shown under one id. `unresolved` has at least one entry here, so the empty
    // string just satisfies the types.
    const id = prepared.readyPackIds?.[0] ?? unresolved[0] ?? "";
    const error = await refreshRuntime(services, sessionId, turnId, id);
    // Every unresolved pack counts as failed, whatever the preparation said, while `readyPackIds`
    // is kept. A pack can therefore stand in both lists.
    if (error) return { ...traceOf(plan, "degraded", { ...prepared, failedPackIds: unresolved }), error };
  }
  return traceOf(plan, prepared.ok ? "ready" : "degraded", prepared);
}

/** Gives what went wrong, or "". */
async function refreshRuntime(
  { runtimePacks, engine }: Services,
  sessionId: string,
  turnId: string,
  id: string,
): Promise<string> {
  // The job id comes from the turn, so the phases of one refresh belong to the same job.
  const publish = (phase: string, error?: string) =>
    runtimePacks.publishRuntimePackProgress({
      id,
      jobId: `runtime_refresh_${turnId}`,
      turnId,
      phase,
      ...(error && { error }),
      at: new Date().toISOString(),
    });
  publish("refreshing");
  try {
    await engine.refreshPreparedRuntimeForTurn(sessionId);
  } catch (error) {
    // The reason must not be empty, because the caller reads an empty string as success.
    const reason = errorMessage(error) || "RUNTIME_REFRESH_FAILED";
    publish("failed", reason);
    return reason;
  }
  publish("installed");
  return "";
}

/**
 * Lists that the plan or the result leaves out become empty arrays, so readers of the trace need
 * not test for them.
 */
function traceOf(
  plan: CapabilityReadinessPlan,
  status: "ready" | "degraded",
  packs: {
    readonly readyPackIds?: readonly string[];
    readonly failedPackIds?: readonly string[];
    readonly unavailablePackIds?: readonly string[];
  },
): CapabilityReadinessTrace & { status: "ready" | "degraded" } {
  return {
    status,
    requiredPackIds: plan.requiredPackIds ?? [],
    enhancementPackIds: plan.enhancementPackIds ?? [],
    fallbackCapabilityIds: plan.fallbackCapabilityIds ?? [],
    recommendedSkillIds: plan.recommendedSkillIds ?? [],
    readyPackIds: packs.readyPackIds ?? [],
    failedPackIds: packs.failedPackIds ?? [],
    unavailablePackIds: packs.unavailablePackIds ?? [],
  };
}
