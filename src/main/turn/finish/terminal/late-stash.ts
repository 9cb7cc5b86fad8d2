import type { TurnRecord } from "../../../../shared/records/index.ts";
import { firstNames } from "../../../../shared/values/index.ts";
import { inUserLanguage } from "../../../preferences/index.ts";
import { workspaceFolderOf } from "../archive/index.ts";
import { attempt, type Ending } from "./ending.ts";

const CODE = "WORK_IN_STASH";

/**
 * A command may have been stopped between putting the user's open work aside and bringing it back. They would see the old
 * files and take their work for lost.
 */
export async function noteStashedWork({ core, sessionId }: Ending, record: TurnRecord): Promise<void> {
  const { services } = core;
  const folder = workspaceFolderOf(services, sessionId);
  if (!folder || record.tools.length === 0) return;
  const files = await services.workspace.tellStashedSince(record.startedAt ?? 0, sessionId, folder);
  if (files.length === 0 || core.isClosed) return;
  const { turnId, assistantText } = record;
  const told = inUserLanguage(CODE, { code: CODE, params: { names: firstNames(files) } });
  const assistant = [assistantText, told].filter(Boolean).join("\n\n");
  attempt("the user is not told of a stash: %s", () => {
    if (!core.transcriptStore.recordLateCheck(sessionId, { ...record, assistantText: assistant })) return;
    const checked = { type: "assistant.checked", turnId, payload: { assistant } } as const;
    services.eventBus.emit(sessionId, { ...checked, source: "orchestrator" });
  });
}
