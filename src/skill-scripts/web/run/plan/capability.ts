/*
 * Finds the entry for an action in a capability map and derives two things from it: the members
 * that a validated plan gains, and the question to ask when required parameters are missing. A
 * malformed map or an unknown action throws, whereas missing parameters are a normal answer with
 * `ok: true`. Both results describe the capability through the same summary.
 */
import {
  fieldsOf,
  firstText,
  type LooseRecord,
  listOf,
  recordOf,
  recordsOf,
  textOf,
  uniqueStrings,
} from "../../../../shared/values/index.ts";

/** The entry of a capability map for an action. */
export function findCapability(map: unknown, action: string): LooseRecord {
  const { schemaVersion, capabilities } = fieldsOf(map);
  if (schemaVersion !== 1 || !Array.isArray(capabilities))
    throw new Error("capability-map must be schemaVersion 1 and contain capabilities[]");
  // An id, an action and a playbook action all count as a match, and the first matching entry in
  // the order of the map wins.
  const capability = recordsOf(capabilities).find((one) =>
    [one.id, one.action, fieldsOf(one.execution).playbookAction].includes(action),
  );
  if (!capability) throw new Error(`capability not found for action: ${action}`);
  return capability;
}

function capabilitySummary(capability: LooseRecord) {
  const execution = recordOf(capability.execution);
  return {
    id: textOf(capability.id),
    action: firstText(capability.action, execution?.playbookAction),
    title: textOf(capability.title),
    risk: textOf(capability.risk),
    confirmation: textOf(capability.confirmation),
    execution: execution && {
      preferred: textOf(execution.preferred),
      fallback: textOf(execution.fallback),
      apiContractRefs: listOf(execution.apiContractRefs),
      playbookAction: textOf(execution.playbookAction),
    },
  };
}

/** What a capability adds to a validated plan. */
export const capabilityMembers = (capability: LooseRecord) => ({
  capability: capabilitySummary(capability),
  successSignal: capability.successSignal ?? null,
  staleSignals: uniqueStrings(capability.staleSignals),
  recovery: capability.recovery ?? null,
  audit: capability.audit ?? null,
});

/**
 * Blank texts, empty lists, null and undefined are missing. 0 and false are answers, so they count
 * as given.
 */
function isMissing(value: unknown): boolean {
  if (Array.isArray(value)) return value.length === 0;
  return typeof value === "string" ? !value.trim() : value === undefined || value === null;
}

/** The answer that asks for the required parameters that the plan lacks. Null when it has them all. */
export function askForMissingParams(capability: LooseRecord, plan: unknown) {
  const params = fieldsOf(fieldsOf(plan).params);
  // With "id" and "month" required and params of id 0 and month " ", only "month" is asked for.
  const missingParams = uniqueStrings(fieldsOf(capability.params).required).filter((id) =>
    isMissing(params[id]),
  );
  if (missingParams.length === 0) return null;
  return {
    ok: true,
    inputRequired: true,
    action: firstText(fieldsOf(capability.execution).playbookAction, capability.action, capability.id),
    capability: capabilitySummary(capability),
    missingParams,
    askWhenMissing: recordsOf(capability.askWhenMissing).filter(({ param }) =>
      missingParams.includes(textOf(param)),
    ),
    message: "Required input is missing before this capability can run.",
  };
}
