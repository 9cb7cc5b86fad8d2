import type { TurnNote } from "../../../../shared/values/index.ts";
import { statusScaffoldNote, stripStatusScaffoldPrefix } from "../../../engine-text/index.ts";
import { attempt, type Ending, log } from "./ending.ts";
import { partedBySteps, promoteTerminalNarrative } from "./terminal-narrative.ts";

export interface FinalAnswer {
  readonly text: string;
  /** What was done to the text, as the stored turn notes it. */
  readonly marks: {
    readonly statusScaffold?: string;
    readonly terminalNarrativePromoted?: true;
    readonly notes?: readonly TurnNote[];
  };
}

/** What the turn says in the end, without what the engine mixed into it. */
export function finalAnswerOf({ state, type, payload }: Ending): FinalAnswer {
  const said = partedBySteps(state.timeline, (payload.assistant || state.assistantText).trim());
  const narrative =
    type === "turn.completed"
      ? attempt("terminal narrative promotion failed open: %s", () =>
          promoteTerminalNarrative(state.timeline, said),
        )
      : null;
  if (narrative?.promoted) state.timeline = narrative.timeline;
  const text = narrative?.promoted ? narrative.assistant : said;
  const scaffold = attempt("status scaffold strip failed open: %s", () => stripStatusScaffoldPrefix(text));
  const promoted = narrative?.promoted ? { terminalNarrativePromoted: true as const } : {};
  if (!scaffold?.stripped) return { text, marks: promoted };

  const statusScaffold = scaffold.pure ? "replaced-pure" : "stripped-prefix";
  log.warn("status scaffold %s (%s, headers=%d)", statusScaffold, type, scaffold.analysis.headers.length);
  const marks = { ...promoted, statusScaffold };
  if (!scaffold.pure) return { text: scaffold.text, marks };
  const note = statusScaffoldNote(state.enginePayload?.rawText ?? "");
  return {
    text: note,
    marks: { ...marks, notes: [...(payload.notes ?? []), { code: "STATUS_ONLY", text: note }] },
  };
}
