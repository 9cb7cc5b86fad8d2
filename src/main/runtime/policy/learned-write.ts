import type { PermissionRequest } from "../../../shared/records/index.ts";
import { isLearnedSystemTool } from "../../../shared/turn/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import {
  bindArguments,
  type CallableContract,
  resolveCapabilityContract,
} from "../../../shared/web-systems/index.ts";
import { readLearnedContracts, readLearnedSystems } from "../../config/index.ts";
import { learnedToolsOf, withOwnToolNames } from "../../tools/index.ts";

/** With its name, where the system knows a choice by a number. A box that is not ticked is not sent. */
function withNames(body: LooseRecord, { requestFields }: CallableContract): LooseRecord {
  const named = Object.entries(body).map(([name, value]) => {
    const options = requestFields.find((field) => field.name === name)?.options ?? [];
    const label = options.find((option) => option.value === value)?.label;
    return [name, label && label !== value ? `${label} (${value})` : (value ?? false)];
  });
  return Object.fromEntries(named);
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
    const { title } = capability;
    const named = withNames(body, contract);
    return { webWrite: { systemName, title, method: contract.method, url, query, body: named } };
  }
  return {};
}
