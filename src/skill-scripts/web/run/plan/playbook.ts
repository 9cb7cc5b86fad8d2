/*
 * Reads a stored playbook into the scope of one action, which bounds all that its operations may
 * reach. The allow list and the base URL are checked before the action is looked up, and the first
 * thing wrong throws. Contracts are rebuilt member by member, so only the members picked here get
 * through.
 */
import {
  fieldsOf,
  isPlainRecord,
  plainText,
  recordsOf,
  textOf,
  uniqueStrings,
} from "../../../../shared/values/index.ts";
import {
  isUrlAllowed,
  normalizeAllowList,
  type PlaybookContract,
  type Risk,
  type WebSystemPlaybook,
} from "../../../../shared/web-systems/index.ts";
import { isRisk } from "./operation.ts";

/** One action of a playbook, with all that bounds it. */
export interface ActionScope extends Omit<WebSystemPlaybook, "actions"> {
  readonly action: string;
  readonly risk: Risk;
  readonly confirmation: string;
  readonly apiContractRefs: readonly string[];
}

function turningOf(stored: unknown): PlaybookContract["turnedBy"] {
  const { name, step, first } = fieldsOf(stored);
  if (typeof name !== "string" || typeof step !== "number") return undefined;
  // `first` is left out when it is not a number, and a `first` of 0 is kept.
  return { name, step, ...(typeof first === "number" && { first }) };
}

function contractsOf(stored: unknown): PlaybookContract[] {
  // `ticked` is what a ticked checkbox sends: the value of its first option, or "on", the
  // browser's own default. For other fields it is the empty text, which marks them as no checkbox.
  return recordsOf(stored).map((contract) => ({
    id: textOf(contract.id),
    endpoint: textOf(contract.endpoint),
    method: textOf(contract.method),
    risk: textOf(contract.risk),
    contentType: textOf(contract.contentType),
    defaultQuery: fieldsOf(contract.defaultQuery),
    requestFields: recordsOf(contract.requestFields).map(
      ({ name, type, options, fromPage, choosesRecord }) => ({
        name: textOf(name),
        ticked: type === "checkbox" ? textOf(recordsOf(options)[0]?.value) || "on" : "",
        fromPage: fromPage === true,
        choosesRecord: choosesRecord === true,
      }),
    ),
    submitButtons: uniqueStrings(contract.submitButtons),
    source: textOf(contract.source),
    sourcePage: { url: textOf(fieldsOf(contract.sourcePage).url) },
    turnedBy: turningOf(contract.turnedBy),
  }));
}

/** `name` is the action's own or its bare id. */
export function readActionScope(playbook: unknown, name: string): ActionScope {
  if (!isPlainRecord(playbook)) throw new Error("playbook must be an object");
  const allowedDomains = normalizeAllowList(uniqueStrings(playbook.allowedDomains));
  if (allowedDomains.length === 0) throw new Error("playbook.allowedDomains is required");
  const baseUrl = textOf(playbook.baseUrl);
  // Relative targets are resolved against the base URL, so it has to lie within the allowed
  // domains itself.
  if (!isUrlAllowed(baseUrl, allowedDomains)) throw new Error("playbook.baseUrl is outside allowedDomains");
  const found = recordsOf(playbook.actions).find(
    ({ action, metadata }) => action === name || fieldsOf(metadata).legacyActionId === name,
  );
  if (!found) throw new Error(`action not found in playbook: ${name}`);
  // An action without a risk gets "read", so operations that write are refused under it.
  const risk = plainText(found.risk) || "read";
  if (!isRisk(risk)) throw new Error(`action risk is invalid: ${risk}`);
  // The contracts are those of the whole playbook. `apiContractRefs` names the action's own but
  // does not filter the list.
  return {
    baseUrl,
    allowedDomains,
    apiContracts: contractsOf(playbook.apiContracts),
    action: textOf(found.action),
    risk,
    confirmation: textOf(found.confirmation) || (risk === "read" ? "none" : "review"),
    apiContractRefs: uniqueStrings(fieldsOf(found.metadata).apiContractRefs),
  };
}
