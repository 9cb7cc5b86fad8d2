import type { Refusal } from "../../../../shared/channels/index.ts";
import type { LibraryNotice } from "../model/notices.ts";
import type { CharacterLibraryState, LibraryAction } from "../model/state.ts";

/** All that the actions know of the dialog. They read the state anew after every wait. */
export interface LibraryActionsContext {
  getState(): CharacterLibraryState;
  dispatch(action: LibraryAction): void;
  onActivated(sessionId: string): void;
  /** Answers the titles of the conversations that go on with an earlier revision. `baseId` is what the user has changed. */
  onRevised(revisionId: string, baseId: string): Promise<readonly string[]>;
  /** For a card whose character the library has under that name. Null when it is not to be imported. */
  askAboutNamesake(name: string): Promise<"update_existing" | "create_copy" | null>;
}

/** A call that broke off is told like one that was refused. */
export const answerOf = <Answer>(call: Promise<Answer>): Promise<Answer | Refusal> =>
  call.catch((error: unknown) => {
    console.error("[character library] a request failed:", error);
    return { ok: false, error: "REQUEST_FAILED" };
  });

const REFUSALS = new Map<string, LibraryNotice["code"]>([
  ["CHARACTER_WORLDS_UNAVAILABLE", "unavailable"],
  ["CARD_TOO_LARGE", "edit_too_large"],
  ["CARD_LIMIT_EXCEEDED", "edit_too_large"],
  ["DISK_FULL", "disk_full"],
  ["CHARACTER_BINDING_OWNER_MISMATCH", "other_owner"],
  ["STORAGE_UNAVAILABLE", "not_stored"],
  ["CHARACTER_ASSET_UNAVAILABLE", "file_missing"],
]);

export function noticeOfRefusal({ error }: Refusal): LibraryNotice {
  if (error.endsWith("REVISION_CONFLICT") || error === "CHARACTER_BINDING_CONFLICT")
    return { code: "conflict" };
  return { code: REFUSALS.get(error) ?? "action_failed" };
}
