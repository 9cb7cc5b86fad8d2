import { fieldsOf, type LooseRecord, textOf } from "../../../shared/values/index.ts";
import {
  buildApiPlan,
  type CallableContract,
  type Capability,
  resolveCapabilityContract,
} from "../../../shared/web-systems/index.ts";
import type { LearnedSystem } from "../../config/index.ts";
import { buildSystemTools } from "../learned-tool-forms.ts";
import { createToolServer } from "../tool-server.ts";
import type { ExecutorRun } from "./executor.ts";

const NOT_LEARNED =
  "This capability has no learned API contract or compiled headless flow. Re-run learning for this action before " +
  "normal use; runtime operation/script generation is disabled.";

interface SystemAccess {
  readonly contracts: readonly CallableContract[];
  execute(run: ExecutorRun): Promise<LooseRecord>;
  /** True when the session was renewed. */
  relogin(url: string): Promise<boolean>;
}

export function createWebSystemMcpServer(
  system: LearnedSystem,
  { contracts, execute, relogin }: SystemAccess,
) {
  async function run(capability: Capability, args: LooseRecord, signal: AbortSignal): Promise<LooseRecord> {
    const contract = resolveCapabilityContract(capability, contracts);
    if (!contract)
      return { ok: false, code: "NEEDS_LEARNED_FLOW", capability: capability.id, message: NOT_LEARNED };
    // The engine has asked the user before any call that is no read comes here.
    const planned = { plan: buildApiPlan(capability, contract, args), confirmed: capability.risk !== "read" };
    const result = await execute(planned);
    // The executor calls no run stale whose write may have arrived, so the second run never repeats one.
    if (result.ok !== false || result.stale !== true) return result;
    const isRenewed = await relogin(textOf(fieldsOf(result.failedOperation).target));
    return isRenewed && !signal.aborted ? execute(planned) : result;
  }

  return createToolServer(
    `tovix-web-${system.systemId}`,
    buildSystemTools(system).map((tool) => ({
      ...tool,
      async handler(args, { signal }) {
        const result = await run(tool.capability, args, signal);
        // Else the conversation would show a tick for a request that was refused, or never sent.
        if (result.ok === false || result.inputRequired) throw new Error(JSON.stringify(result));
        return result;
      },
    })),
  );
}
