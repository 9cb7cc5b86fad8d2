/*
 * Settles the closing text of a turn: the payload's text, or else the state's, is parted by steps,
 * may give way to a promoted narrative if the turn completed, and then loses a stray end. A
 * promotion also replaces the timeline in the state, so that has to be read after this call.
 */
import { stripStatusScaffoldPrefix, withoutStrayEnd } from "../../../engine-text/index.ts";
import { attempt, type Ending, log } from "./ending.ts";
import { partedBySteps, promoteTerminalNarrative } from "./terminal-narrative.ts";

export interface FinalAnswer {
  readonly text: string;
  /** What was done to the text, as the stored turn notes it. */
  readonly marks: {
    readonly statusScaffold?: string;
    readonly terminalNarrativePromoted?: true;
  };
}

/** What the turn says in the end, without what the engine mixed into it. */
export function finalAnswerOf({ core, sessionId, state, type, payload }: Ending): FinalAnswer {
  const said = partedBySteps(state.timeline, (payload.assistant || state.assistantText).trim());
  const narrative =
    type === "turn.completed"
      ? attempt("terminal narrative promotion failed open: %s", () =>
          promoteTerminalNarrative(state.timeline, said),
        )
      : null;
  if (narrative?.promoted) state.timeline = narrative.timeline;
  const text = withoutStrayEnd(narrative?.promoted ? narrative.assistant : said);
  const promoted = narrative?.promoted ? { terminalNarrativePromoted: true as const } : {};

  const reply = stripStatusScaffoldPrefix(text);
  // A prefix is dropped only right after a compaction; at other times the same opening stays in
  // the answer, and no mark is set.
  if (reply === text || !core.contextCompactionRuntime.isFreshlyCompacted(sessionId))
    return { text, marks: promoted };
  log.warn("status scaffold stripped-prefix (%s)", type);
  return { text: reply, marks: { ...promoted, statusScaffold: "stripped-prefix" } };
}
