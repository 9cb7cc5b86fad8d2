import type { TurnRecord } from "../../../../shared/records/index.ts";
import { firstNames, type MessageParams } from "../../../../shared/values/index.ts";
import { wasCutOff } from "../../../evidence/index.ts";
import { inUserLanguage } from "../../../preferences/index.ts";
import { formatBytes } from "../../../tools/index.ts";
import { workspaceFolderOf } from "../archive/index.ts";
import { attempt, type Ending } from "./ending.ts";

const MOST_CUT_SHORT = 5;

type BrokenOff = Pick<TurnRecord, "turnId" | "assistantText" | "meta" | "tools" | "startedAt">;

/**
 * A command may have been stopped between putting the user's open work aside and bringing it back, or in the middle of a merge.
 * They would see the old files and take their work for lost, or commit half of the other branch. A turn that ends by itself may
 * have forgotten either as well. Where they have asked for a stash, they read how to have it back. What a script has pushed of
 * their work, no card could tell them before. Nor does a list of changed files say that one of them was written in part.
 */
export async function noteLeftInGit(
  { core, sessionId }: Pick<Ending, "core" | "sessionId">,
  record: BrokenOff,
): Promise<void> {
  const { services } = core;
  const folder = workspaceFolderOf(services, sessionId);
  if (!folder || record.tools.length === 0) return;
  const { stashed, bringBack, inConflict, unfinished, published } = await services.workspace.tellLeftInGit(
    record,
    sessionId,
    folder,
  );
  const tell = (code: string, params: MessageParams) => inUserLanguage(code, { code, params });
  const begun = record.tools.filter(wasCutOff).flatMap(({ startedAt }) => startedAt ?? []);
  const cutShort =
    begun.length > 0 ? await services.workspace.tellCutShort(Math.min(...begun), sessionId, folder) : [];
  const told = [
    ...cutShort
      .slice(0, MOST_CUT_SHORT)
      .map(({ file, size, before }) =>
        tell("FILE_CUT_SHORT", { name: file, size: formatBytes(size) || "0 B", before: formatBytes(before) }),
      ),
    ...unfinished.flatMap(({ operation, branch, wayBack, aside }) => [
      branch ? tell("GIT_OFF_BRANCH", { branch, wayBack }) : tell("GIT_UNFINISHED", { operation, wayBack }),
      ...(aside.length > 0 ? [tell("WORK_ASIDE_IN_GIT", { names: firstNames(aside) })] : []),
    ]),
    // Brought back any earlier, it would go into the merge, or onto the wrong commit.
    ...(stashed.length > 0
      ? [
          tell(unfinished.length > 0 ? "WORK_IN_STASH_UNTIL" : "WORK_IN_STASH", {
            ...{ names: firstNames(stashed), bringBack },
          }),
        ]
      : []),
    ...(published.length > 0 ? [tell("WORK_PUBLISHED", { names: firstNames(published) })] : []),
    ...(inConflict.length > 0 ? [tell("WORK_IN_CONFLICT", { names: firstNames(inConflict) })] : []),
  ];
  const { turnId, assistantText } = record;
  // The application may have closed just after it had told of some.
  const news = told.filter((one) => !assistantText.includes(one));
  if (news.length === 0 || core.isClosed) return;
  const assistant = [assistantText, ...news].filter(Boolean).join("\n\n");
  attempt("the user is not told what is open in git: %s", () => {
    if (!core.transcriptStore.recordLateCheck(sessionId, { ...record, assistantText: assistant })) return;
    const checked = { type: "assistant.checked", turnId, payload: { assistant } } as const;
    services.eventBus.emit(sessionId, { ...checked, source: "orchestrator" });
  });
}
