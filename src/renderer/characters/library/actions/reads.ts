import type { CharacterExport } from "../../../../shared/channels/index.ts";
import { client, createLatest } from "../../../base/index.ts";
import { withNames } from "../../card-text.ts";
import { BROUGHT_FIELDS, initialFormValues, type LibraryForm } from "../model/form.ts";
import type { LibraryItem } from "../model/items.ts";
import type { LibraryNotice } from "../model/notices.ts";
import type { LibraryAction, LibraryDetail } from "../model/state.ts";
import { answerOf, type LibraryActionsContext } from "./context.ts";

const EXPORT_REFUSALS = new Map<string, LibraryNotice["code"]>([
  ["DISK_FULL", "disk_full"],
  ["CHARACTER_WORLDS_UNAVAILABLE", "unavailable"],
  ["EXPORT_DESTINATION_EXISTS", "name_taken"],
  ["EXPORT_DESTINATION_SYMLINK", "name_taken"],
  ["EXPORT_DESTINATION_INVALID", "name_unusable"],
  ["EXPORT_DESTINATION_UNAUTHORIZED", "folder_unusable"],
  ["EXPORT_COMMIT_OUTCOME_UNKNOWN", "export_uncertain"],
]);

/** Names what the file lacks of the card that the character was imported from. */
function exportNoticeOf({ lossReport }: Pick<CharacterExport, "lossReport">): LibraryNotice["code"] {
  // Every card that is written anew counts as converted, also where that loses nothing.
  const lost = lossReport.entries.filter(({ kind, lossy }) => lossy && kind !== "format_conversion");
  const parts = lost.filter(({ kind }) => kind !== "container_conversion").length;
  if (lost.length === parts) return parts > 0 ? "exported_in_part" : "exported";
  return parts > 0 ? "exported_bare" : "exported_without_picture";
}

/** The actions that show something of a character and change nothing. */
export function createReads({ getState, dispatch }: LibraryActionsContext) {
  const requests = createLatest();

  /** A late answer never replaces what the user has turned to meanwhile. */
  async function openView(read: Promise<LibraryAction | null>): Promise<void> {
    const isLatest = requests.begin();
    const { viewSerial } = getState();
    const opening = await read;
    if (!isLatest() || getState().viewSerial !== viewSerial) return;
    dispatch(opening ?? { type: "notice.set", notice: { code: "action_failed" } });
  }

  return {
    async openDetail(item: LibraryItem): Promise<void> {
      requests.begin();
      const itemId = item.id;
      dispatch({ type: "detail.selected", itemId });
      const detail = await readDetail(item);
      dispatch(detail ? { type: "detail.loaded", itemId, detail } : { type: "detail.failed", itemId });
    },
    openEdit: (item: LibraryItem) =>
      openView(readForm(item).then((form) => form && { type: "form.opened", form })),
    openHistory: ({ id, name }: LibraryItem) =>
      openView(
        answerOf(client.characterWorlds.getCharacterHistory(id)).then((answer) =>
          answer.ok
            ? { type: "history.opened", history: { entityId: id, name, revisions: answer.revisions } }
            : null,
        ),
      ),
    /** For a character that a conversation still has, and the list no longer: `id` is its own or a revision's. */
    async tellArchived(id: string | undefined): Promise<void> {
      if (!id) return;
      const revision = await answerOf(client.characterWorlds.getCharacterRevision(id));
      const characterId = revision.ok ? revision.revision.characterId : id;
      const answer = await answerOf(client.characterWorlds.getCharacter(characterId));
      if (!answer.ok || !answer.character.archivedAt) return;
      const params = { name: answer.character.displayName };
      dispatch({ type: "notice.set", notice: { code: "was_archived", params, archivedId: characterId } });
    },
    async exportItem({ currentRevisionId, name }: LibraryItem): Promise<void> {
      const answer = await answerOf(client.characterWorlds.exportCharacter(currentRevisionId));
      if (answer.ok)
        dispatch({ type: "notice.set", notice: { code: exportNoticeOf(answer), params: { name } } });
      else if (!answer.canceled)
        dispatch({
          type: "notice.set",
          notice: { code: EXPORT_REFUSALS.get(answer.error) ?? "action_failed" },
        });
    },
  };
}

async function readDetail(item: LibraryItem): Promise<LibraryDetail | null> {
  if (item.officialId) {
    const answer = await answerOf(client.characterWorlds.getOfficialCharacter(item.officialId));
    if (answer.ok) return answer.character;
  }
  // An installed official character can be read also while the catalogue is switched off.
  if (!item.currentRevisionId) return null;
  const answer = await answerOf(client.characterWorlds.getCharacterRevision(item.currentRevisionId));
  if (!answer.ok) return null;
  const { isLong, revision } = answer;
  const { canonical } = revision;
  const shown = (["personality", "scenario", ...BROUGHT_FIELDS] as const).map(
    (field) => [field, withNames(canonical[field], canonical.name)] as const,
  );
  return { summary: withNames(canonical.description, canonical.name), isLong, ...Object.fromEntries(shown) };
}

/** The list may be older than the last save, so the main process is asked which revision is the current one. */
export async function readCurrentRevisionId(characterId: string, guess: string): Promise<string> {
  const answer = await answerOf(client.characterWorlds.getCharacter(characterId));
  return answer.ok ? answer.character.currentRevisionId : guess;
}

async function readForm(item: LibraryItem): Promise<LibraryForm | null> {
  const baseRevisionId = await readCurrentRevisionId(item.id, item.currentRevisionId);
  const answer = await answerOf(client.characterWorlds.getCharacterRevision(baseRevisionId));
  if (!answer.ok) return null;
  const { canonical, revisionNumber } = answer.revision;
  const values = initialFormValues(canonical);
  return {
    entityId: item.id,
    baseRevisionId,
    revisionNumber,
    canonical,
    initialValues: values,
    values,
    isSaving: false,
  };
}
