import { fieldsOf, type LooseRecord, textOf } from "../../../shared/values/index.ts";
import {
  buildApiPlan,
  type CallableContract,
  type Capability,
  resolveCapabilityContract,
} from "../../../shared/web-systems/index.ts";
import type { LearnedSystem } from "../../config/index.ts";
import type { ExecutorRun } from "../../tools/index.ts";
import { buildSystemTools } from "../learned-tool-forms.ts";
import { createToolServer } from "../serve-tools.ts";
import { bounded, withFailedRelogin, withTrueOutcome } from "./answer.ts";

const NOT_LEARNED =
  "This capability has no learned API contract or compiled headless flow. Re-run learning for this action before " +
  "normal use; runtime operation/script generation is disabled.";

const CHANGED =
  "Nothing was sent: this skill was learned again or changed during the turn. Its new tools come with the next message.";

interface SystemAccess {
  readonly contracts: readonly CallableContract[];
  /** False once the skill's files are others than this server has read. The card describes a call by the files. */
  isCurrent(): boolean;
  execute(run: ExecutorRun, signal: AbortSignal): Promise<LooseRecord>;
  /** Empty when the session was renewed, else the code of what prevented it. */
  relogin(url: string): Promise<string>;
}

export function createWebSystemMcpServer(
  system: LearnedSystem,
  { contracts, isCurrent, execute, relogin }: SystemAccess,
) {
  async function run(capability: Capability, args: LooseRecord, signal: AbortSignal): Promise<LooseRecord> {
    if (!isCurrent()) return { ok: false, code: "SKILL_CHANGED", message: CHANGED };
    const contract = resolveCapabilityContract(capability, contracts);
    if (!contract)
      return { ok: false, code: "NEEDS_LEARNED_FLOW", capability: capability.id, message: NOT_LEARNED };
    // The engine has asked the user before any call that is no read comes here.
    const planned = { plan: buildApiPlan(capability, contract, args), confirmed: capability.risk !== "read" };
    const result = await execute(planned, signal);
    // The executor calls no run stale whose write may have arrived, so the second run never repeats one.
    if (result.ok !== false || result.stale !== true) return result;
    const obstacle = await relogin(textOf(fieldsOf(result.failedOperation).target));
    if (obstacle) return withFailedRelogin(result, obstacle);
    return signal.aborted ? result : execute(planned, signal);
  }

  return createToolServer(
    `tovix-web-${system.systemId}`,
    buildSystemTools(system).map((tool) => ({
      ...tool,
      async handler(args, { signal }) {
        const result = bounded(withTrueOutcome(await run(tool.capability, args, signal)));
        // Else the conversation would show a tick for a request that was refused, or never sent.
        if (result.ok === false || result.inputRequired) throw new Error(JSON.stringify(result));
        return result;
      },
    })),
  );
}
