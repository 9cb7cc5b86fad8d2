import type { PermissionRequest } from "../../../shared/records/index.ts";
import { isLearnedSystemTool } from "../../../shared/turn/index.ts";
import { type LooseRecord, textOf } from "../../../shared/values/index.ts";
import {
  bindArguments,
  type CallableContract,
  type Capability,
  ownWordsOf,
  RECORD_NAME,
  resolveCapabilityContract,
} from "../../../shared/web-systems/index.ts";
import { readLearnedContracts, readLearnedSystems } from "../../config/index.ts";
import { learnedToolsOf, withOwnToolNames } from "../../tools/index.ts";

/** Beyond this a label is a description. */
const LONGEST_LABEL = 40;

/**
 * Fields and choices as the system's pages call them: "dh: 2" says nothing to the user. A box that is not ticked is not
 * sent, and neither is the record's name, which the title gives.
 */
function withNames(
  body: LooseRecord,
  { requestFields }: CallableContract,
  { params }: Capability,
): LooseRecord {
  const shown: LooseRecord = {};
  for (const [name, value] of Object.entries(body).filter(([name]) => name !== RECORD_NAME)) {
    const options = requestFields.find((field) => field.name === name)?.options ?? [];
    const withName = (one: unknown) => {
      const label = options.find((option) => option.value === one)?.label;
      return label && label !== one ? `${label} (${one})` : (one ?? false);
    };
    const label = params.find((param) => param.name === name)?.label ?? "";
    const isFree = label && label.length <= LONGEST_LABEL && !(label in shown) && !(label in body);
    shown[isFree ? label : name] = Array.isArray(value) ? value.map(withName) : withName(value);
  }
  return shown;
}

/** For the card: the request that the tool server will make of these arguments. Nothing for any other tool. */
export function describeLearnedWrite(
  toolName: string,
  input: Readonly<Record<string, unknown>>,
): Pick<PermissionRequest, "webWrite"> {
  for (const system of isLearnedSystemTool(toolName) ? withOwnToolNames(readLearnedSystems()) : []) {
    const capability = learnedToolsOf(system).find(({ fullName }) => fullName === toolName)?.capability;
    const contract = capability && resolveCapabilityContract(capability, readLearnedContracts(system));
    if (!capability || !contract) continue;
    const { url, query, body = {} } = bindArguments(capability, contract, input);
    const { systemName } = system;
    const recordName = textOf(body[RECORD_NAME]);
    const title = ownWordsOf(capability) + (recordName && `: ${recordName}`);
    const named = withNames(body, contract, capability);
    return { webWrite: { systemName, title, method: contract.method, url, query, body: named } };
  }
  return {};
}
