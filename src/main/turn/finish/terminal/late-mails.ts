import type { StoredTurnRecord, ToolRecord, TurnRecord } from "../../../../shared/records/index.ts";
import { isMailInDoubt, mailEndsIn } from "../../../../shared/turn/index.ts";
import { errorMessage } from "../../../base/index.ts";
import { wasCutOff } from "../../../evidence/index.ts";
import type { MailEnd } from "../../../mail/index.ts";
import { attempt, type Ending, log } from "./ending.ts";

/**
 * A stop does not hold up a mail that is on its way, and one may have gone out just before the application died. Its step says how that
 * has ended as soon as it is known.
 */
export function noteLateMails(
  { core, sessionId, turnId }: Pick<Ending, "core" | "sessionId" | "turnId">,
  record: Pick<TurnRecord, "timeline" | "tools" | "assistantText">,
): void {
  const { mail, eventBus } = core.services;
  for (const { id, input } of record.timeline.filter(isMailInDoubt)) {
    // The user has said no, or nothing.
    if (record.tools.some((tool) => tool.id === id && tool.metadata?.refused)) continue;
    const note = (status: MailEnd | null) => {
      if (!status) return;
      const result = status === "stopped" ? null : JSON.stringify({ ok: status === "done" });
      const step = { id, status, result };
      attempt("end of a mail not noted: %s", () => {
        if (!core.transcriptStore.recordStepEnd(sessionId, turnId, step)) return;
        const payload = { assistant: record.assistantText, step };
        eventBus.emit(sessionId, { type: "assistant.checked", turnId, payload, source: "orchestrator" });
      });
    };
    mail
      .endOf(input, turnId)
      .then(note)
      .catch((error) => log.warn("end of a mail not known: %s", errorMessage(error)));
  }
}

/** The calls of an earlier turn for those who judge by them: only their steps say what became of mails since. */
export function toolsWithMailEnds({ tools = [], timeline = [] }: StoredTurnRecord): ToolRecord[] {
  const ends = mailEndsIn(timeline);
  return tools.map((tool) => {
    const end = wasCutOff(tool) && ends.get(tool.id);
    if (!end) return tool;
    const ok = end === "done";
    // A call that has "failed" without an end counts as cut off.
    return { ...tool, status: ok ? "done" : "error", result: { ok } };
  });
}
