/*
 * Turns each action into the next state of the character control without changing the old one.
 * Actions that carry a `seq` answer something asked earlier: they are dropped when the
 * conversation has moved on, and otherwise go to `takeAnswer`, while the rest go to `takeAction`.
 * Both return only the fields to change, which the reducer merges. Bindings from reads, conflicts
 * and finished choices pass through `adopt`, so that version, revision and name change together.
 */
import { importFailureOf } from "../import-failure.ts";
import type { Answer, Asked, Binding, CharacterControlAction } from "./actions.ts";
import {
  type CharacterApplicationReceipt,
  type CharacterControlState,
  initialCharacterControlState,
  type Notice,
} from "./state.ts";

type Change = Partial<CharacterControlState>;

const SETTLED: Change = { selecting: false, roleBeforeSelection: null };
const NO_IMPORT: Change = { importPreview: null, importCommitting: false };

const STORAGE_FAILURES: Readonly<Record<string, Notice>> = {
  DISK_FULL: "disk_full",
  STORAGE_UNAVAILABLE: "not_stored",
};
const SELECTION_FAILURES: Readonly<Record<string, Notice>> = {
  ...STORAGE_FAILURES,
  CHARACTER_BINDING_OWNER_MISMATCH: "other_owner",
};

/** After these the main process no longer has the card that is shown. */
const OVER: readonly Notice[] = ["import_expired", "import_changed"];

/** Where nothing changes the very same record comes back, and nothing has to be drawn. */
export function reduceCharacterControl(
  state: CharacterControlState,
  action: CharacterControlAction,
): CharacterControlState {
  if ("seq" in action && isStale(state, action)) return state;
  const change = "seq" in action ? takeAnswer(state, action) : takeAction(state, action);
  const names = Object.keys(change) as (keyof Change)[];
  // Fields are compared by identity, so an empty change keeps the record, while a newly built
  // object such as `preview` counts as a change even with equal contents.
  return names.every((name) => change[name] === state[name]) ? state : { ...state, ...change };
}

/**
 * The session alone is not enough: going from A (`loadSeq` 4) to B (5) and back to A (6) leaves an
 * answer asked under 4 with the right session but the wrong number.
 */
export function isStale(state: CharacterControlState, { sessionId, seq }: Asked): boolean {
  return sessionId !== state.sessionId || seq !== state.loadSeq;
}

function takeAction(state: CharacterControlState, action: Exclude<CharacterControlAction, Asked>): Change {
  const { available, characters, importPreview, loadSeq } = state;
  switch (action.type) {
    case "session.changed":
      if (action.sessionId === state.sessionId) return {};
      // Starting from the initial record resets every field not named below, including an open
      // import and a choice under way.
      return {
        ...initialCharacterControlState,
        sessionId: action.sessionId,
        loadSeq: loadSeq + 1,
        available,
        characters,
      };
    case "characters.loaded":
      return { characters: action.characters };
    case "notice.dismissed":
      return { notice: null };
    case "import.previewLoaded":
      return { importPreview: action.preview, importCommitting: false, notice: null };
    case "import.previewFailed":
      return { ...NO_IMPORT, notice: importFailureOf(action.error) };
    case "import.dismissed":
      return NO_IMPORT;
    case "import.commitStarted":
      return importPreview ? { importCommitting: true, notice: null } : {};
    case "import.committed":
      // A card opened meanwhile has another token and stays open, as spreading `false` adds
      // nothing. The imported character moves to the front and replaces an entry with its id.
      return {
        ...(importPreview?.previewToken === action.previewToken && NO_IMPORT),
        characters: [action.character, ...characters.filter(({ id }) => id !== action.character.id)],
      };
    case "import.commitFailed": {
      if (importPreview?.previewToken !== action.previewToken) return {};
      const notice = importFailureOf(action.error);
      // A card that can still be imported stays open, with only the committing mark taken off, so
      // the user can try again.
      return { ...(OVER.includes(notice) ? NO_IMPORT : { importCommitting: false }), notice };
    }
  }
}

function takeAnswer(state: CharacterControlState, answer: Answer): Change {
  const { characterRevisionId, characterName, preview } = state;
  switch (answer.type) {
    case "binding.loaded":
      return {
        ...adopt(state, answer.binding, answer.characterName),
        available: true,
        newerRevisionId: answer.newerRevisionId,
        notice: noticeAfterRead(state, answer.binding),
      };
    case "binding.loadFailed":
      // Other errors change nothing, so the role from the last good read stays on screen.
      return answer.error === "CHARACTER_WORLDS_UNAVAILABLE" || answer.error in STORAGE_FAILURES
        ? { available: false, notice: "unavailable" }
        : {};
    case "binding.conflict": {
      // The name on screen is that of the refused choice.
      const before = { ...state, ...state.roleBeforeSelection };
      // If A was pinned and B chosen, `before` holds A again, so a current binding of A counts as
      // the same revision and keeps its name even when the list lacks it.
      return { ...adopt(before, answer.currentBinding, ""), newerRevisionId: null, notice: "conflict" };
    }
    case "selection.started":
      // The choice is shown before it is stored, and the role it replaces is kept for
      // `selection.failed` and `binding.conflict`.
      return {
        characterRevisionId: answer.characterRevisionId,
        characterName: answer.characterName,
        selecting: true,
        roleBeforeSelection: { characterRevisionId, characterName },
        notice: null,
      };
    case "selection.settled":
      return { ...adopt(state, answer.binding, answer.characterName), newerRevisionId: null };
    case "selection.failed": {
      const notice = SELECTION_FAILURES[answer.error] ?? "unavailable";
      return { ...state.roleBeforeSelection, ...SETTLED, notice };
    }
    case "updateapply.started":
      // The shown role stays as it is, so there is no earlier one to keep.
      return { selecting: true, notice: null };
    case "updateapply.finished":
      return SETTLED;
    case "application.updated":
      return takeApplication(state, answer.application);
    case "preview.loading":
      return { preview: { ...preview, loading: true, conflict: null } };
    case "preview.loaded":
      return { preview: { ...answer.preview, loading: false, conflict: null } };
    case "preview.conflict":
      return { preview: { ...preview, loading: false, conflict: answer.error } };
  }
}

/** A character binding without a revision reads as the assistant, and keeps its version for the next change. */
function adopt(state: CharacterControlState, binding: Binding | null, name: string): Change {
  const revisionId = (binding?.mode === "character" && binding.characterRevisionId) || null;
  const isSame = revisionId === state.characterRevisionId;
  // The list knows names by current revision only. A pinned older revision would come out
  // nameless, so an unchanged one keeps the name already held.
  const knownName = isSame ? state.characterName : nameForRevision(state.characters, revisionId);
  return {
    ...SETTLED,
    bindingVersion: binding?.bindingVersion ?? 0,
    characterRevisionId: revisionId,
    characterName: revisionId ? name || knownName : "",
  };
}

/** A read takes back only what a read has said. A refused choice stays told, although a read follows it. */
function noticeAfterRead({ available, notice }: CharacterControlState, binding: Binding): Notice | null {
  if (binding.mode === "character" && !binding.characterRevisionId) return "binding_fallback";
  // `binding.loadFailed` clears `available`, so its notice goes with the next good read. A failed
  // choice may also say "unavailable" but leaves `available` alone, and so its notice stays.
  return !available || notice === "binding_fallback" ? null : notice;
}

function takeApplication(
  { application }: CharacterControlState,
  told: CharacterApplicationReceipt | null,
): Change {
  const isKnown = (["status", "revisionId", "isRunning"] as const).every(
    (name) => told?.[name] === application?.[name],
  );
  // `reason` is not compared, so a receipt that differs only there keeps the old object, and
  // subscribers that compare `application` by identity see no new turn.
  return isKnown ? {} : { application: told };
}

function nameForRevision(characters: CharacterControlState["characters"], revisionId: string | null): string {
  return characters.find(({ currentRevisionId }) => currentRevisionId === revisionId)?.displayName ?? "";
}
