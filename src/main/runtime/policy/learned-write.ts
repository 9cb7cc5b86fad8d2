import type { PermissionRequest } from "../../../shared/records/index.ts";
import { isLearnedSystemTool } from "../../../shared/turn/index.ts";
import { bindArguments, resolveCapabilityContract } from "../../../shared/web-systems/index.ts";
import { readLearnedContracts, readLearnedSystems } from "../../config/index.ts";
import { learnedToolsOf, withOwnToolNames } from "../../tools/index.ts";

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
    return { webWrite: { systemName, title: capability.title, method: contract.method, url, query, body } };
  }
  return {};
}
