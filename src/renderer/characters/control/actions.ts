/*
 * Defines the messages that drive the character control's reducer. A visit stamps its answers with
 * the conversation and `loadSeq` it began with, so that one arriving late can be recognised; the
 * other actions go without this stamp. The outcome of an import carries its preview token instead,
 * since a different card may be on show by then.
 */
import type { CharacterBinding, CharacterPreview } from "../../../shared/channels/index.ts";
import type { CharacterApplicationReceipt, ControlCharacter, ImportPreviewSummary } from "./state.ts";

/** For which conversation, and at which `loadSeq`, something was asked. */
export interface Asked {
  readonly sessionId: string;
  readonly seq: number;
}

export type Binding = Pick<CharacterBinding, "mode" | "bindingVersion" | "characterRevisionId">;

/** They count only while what they were asked for is still on screen. */
export type Answer =
  | { type: "binding.loaded"; binding: Binding; characterName: string; newerRevisionId: string | null }
  | { type: "binding.loadFailed"; error: string }
  | { type: "binding.conflict"; currentBinding: Binding | null }
  | { type: "selection.started"; characterRevisionId: string | null; characterName: string }
  | { type: "selection.settled"; binding: Binding; characterName: string }
  | { type: "selection.failed"; error: string }
  | { type: "updateapply.started" }
  | { type: "updateapply.finished" }
  | { type: "application.updated"; application: CharacterApplicationReceipt | null }
  | { type: "preview.loading" }
  | { type: "preview.loaded"; preview: CharacterPreview }
  | { type: "preview.conflict"; error: string };

/**
 * The intersection spreads over the members of `Answer`, so a check of `type` still narrows to one
 * of them and leaves `sessionId` and `seq` readable beside it.
 */
export type CharacterControlAction =
  | (Answer & Asked)
  | { type: "session.changed"; sessionId: string | null }
  | { type: "characters.loaded"; characters: readonly ControlCharacter[] }
  | { type: "notice.dismissed" }
  | { type: "import.previewLoaded"; preview: ImportPreviewSummary }
  | { type: "import.previewFailed"; error: string }
  | { type: "import.dismissed" }
  | { type: "import.commitStarted" }
  | { type: "import.committed"; previewToken: string; character: ControlCharacter }
  | { type: "import.commitFailed"; previewToken: string; error: string };
