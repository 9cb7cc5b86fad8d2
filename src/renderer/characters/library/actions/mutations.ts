/*
 * Carries out the changes a user makes to the library and turns each outcome into a notice.
 * Saving, duplicating, archiving, unarchiving and restoring pass through mutate, which holds the
 * busy flag, sends the request, reports the result and reloads the list. Import sets the flag
 * itself, because it may stop to ask the user and may end without a notice. Saving and restoring
 * name the revision they build on, so that a change made elsewhere shows up as a conflict instead
 * of being overwritten.
 */
import type { CharacterEntity, IpcResult, StoredRevision } from "../../../../shared/channels/index.ts";
import { numberOf, textOf } from "../../../../shared/values/index.ts";
import { client } from "../../../base/index.ts";
import { importFailureOf } from "../../import-failure.ts";
import { fieldCountsOf, makesNamesake } from "../../import-report.ts";
import { editedCard } from "../model/form.ts";
import type { LibraryItem } from "../model/items.ts";
import { type LibraryNotice, NOTICES } from "../model/notices.ts";
import { answerOf, type LibraryActionsContext, noticeOfRefusal } from "./context.ts";
import { readCurrentRevisionId } from "./reads.ts";

type Revised = { revision: StoredRevision };

/** The actions that change the library. One runs at a time. */
export function createMutations(context: LibraryActionsContext, reload: () => Promise<void>) {
  const { getState, dispatch, onRevised } = context;

  // Returns without sending anything while another change is running. The request is passed as a
  // function so that it starts only after this check.
  async function mutate<Fields extends object>(
    request: () => Promise<IpcResult<Fields>>,
    noticeOf: (answer: Fields) => LibraryNotice | Promise<LibraryNotice>,
  ): Promise<void> {
    // The serial is taken before the request and handed over with the result, which lets the state
    // tell whether the view has changed meanwhile.
    const { busy, viewSerial } = getState();
    if (busy) return;
    dispatch({ type: "busy.set", busy: true });
    const answer = await answerOf(request());
    if (answer.ok) {
      // The notice is awaited before the dispatch, so the change is not reported as settled until
      // onRevised has answered.
      dispatch({ type: "mutation.settled", notice: await noticeOf(answer), viewSerial });
      return reload();
    }
    const notice = noticeOfRefusal(answer);
    // A conflict means that the list on screen is out of date, so it is reloaded although nothing
    // was changed. Other refusals leave the list alone.
    const isConflict = notice.code === "conflict";
    // The form keeps what was typed, but can no longer save it.
    const isOfForm = isConflict && getState().form?.isSaving;
    dispatch({ type: "mutation.failed", notice: isOfForm ? { code: "edit_conflict" } : notice });
    if (isConflict) await reload();
  }

  return {
    async saveForm(): Promise<void> {
      const { form, busy } = getState();
      // mutate checks busy too, but "form.saving" is dispatched before it runs. Without the check
      // here, a form could be marked as saving with no request behind it.
      if (!form || busy) return;
      if (!form.values.name.trim())
        return dispatch({ type: "notice.set", notice: { code: "name_required" } });
      dispatch({ type: "form.saving" });
      await mutate<Revised>(
        () =>
          client.characterWorlds.updateCharacterRevision({
            characterId: form.entityId,
            expectedBaseRevisionId: form.baseRevisionId,
            canonical: editedCard(form),
          }),
        async ({ revision }) => ({
          code: "saved_revision",
          params: { number: revision.revisionNumber },
          behind: await onRevised(revision.id, form.baseRevisionId),
        }),
      );
    },

    duplicateItem: ({ id, name }: LibraryItem) =>
      mutate(
        () => client.characterWorlds.duplicateCharacter(id),
        () => ({ code: "duplicated", params: { name } }),
      ),

    unarchive: (characterId: string) =>
      mutate<{ entity: CharacterEntity }>(
        () => client.characterWorlds.unarchiveCharacter(characterId),
        ({ entity }) => ({ code: "unarchived", params: { name: entity.displayName } }),
      ),

    async confirmAction(): Promise<void> {
      const { confirm, history } = getState();
      if (!confirm) return;
      const characterId = confirm.entityId;
      if (confirm.action === "archive") {
        return mutate(
          () => client.characterWorlds.archiveCharacter(characterId),
          () => ({ code: "archived", params: { name: confirm.name }, archivedId: characterId }),
        );
      }
      // History is taken as newest first. The id serves as the fallback if the current revision
      // cannot be read, and as the base handed to onRevised; it is "" when no history is loaded.
      const newest = history?.revisions[0]?.revisionId ?? "";
      // The current revision is asked for inside the request, so the busy flag already covers that
      // read.
      await mutate<Revised>(
        async () =>
          client.characterWorlds.restoreCharacterRevision({
            characterId,
            revisionId: confirm.revisionId,
            expectedBaseRevisionId: await readCurrentRevisionId(characterId, newest),
          }),
        async ({ revision }) => ({
          code: "restored",
          params: { number: revision.revisionNumber },
          behind: await onRevised(revision.id, newest),
        }),
      );
    },

    /** Whatever is open stays open. */
    async startImport(): Promise<void> {
      // Busy stays set through the file choice and the question about a namesake, so no other
      // change can start in between.
      if (getState().busy) return;
      dispatch({ type: "busy.set", busy: true });
      const notice = await importPickedCard(context);
      dispatch({ type: "busy.set", busy: false });
      if (notice) dispatch({ type: "notice.set", notice });
      // Reloads only after a notice of tone "done". A cancelled or refused import leaves the list
      // as it is.
      if (notice && NOTICES[notice.code].tone === "done") await reload();
    },
  };
}

/** Null when the user picked no file, or wants nothing of it. */
async function importPickedCard({
  askAboutNamesake,
  onRevised,
}: LibraryActionsContext): Promise<LibraryNotice | null> {
  const refused = (error: string): LibraryNotice => ({ code: importFailureOf(error) });
  const preview = await answerOf(client.characterWorlds.previewCharacterImport());
  if (!preview.ok) return preview.canceled ? null : refused(preview.error);
  const { previewToken, duplicates, canonical, characterBook } = preview;
  // Three outcomes: undefined when there was nothing to ask, null when the user declined,
  // otherwise the chosen resolution.
  const choice = makesNamesake(preview) ? await askAboutNamesake(textOf(canonical.name)) : undefined;
  if (choice === null) return null;
  // The user's choice comes first. Without a question, a canonical duplicate is imported as a
  // copy; with neither, the field is left out of the request altogether.
  const duplicateResolution = choice ?? (duplicates.canonical ? "create_copy" : undefined);
  const imported = await answerOf(
    client.characterWorlds.commitCharacterImport({
      previewToken,
      ...(duplicateResolution && { duplicateResolution }),
    }),
  );
  if (!imported.ok) return refused(imported.error);
  const { entity, revision, duplicate } = imported;
  const name = entity.displayName;
  if (duplicate.kind === "exact") return { code: "import_known", params: { name } };
  if (duplicate.kind === "namesake") {
    // The card became a new revision of the character already there, so conversations on an
    // earlier one are looked up as after a save. The base is "" because no revision was edited
    // here.
    const behind = await onRevised(textOf(revision.id), "");
    return { code: "saved_revision", params: { number: numberOf(revision.revisionNumber) ?? 0 }, behind };
  }
  // The counts come from the preview, less the fields of a world book: 7 supported fields, 2 of
  // them the book's, are reported as 5.
  const params = { name, ...fieldCountsOf(preview) };
  return { code: characterBook ? "import_report_with_book" : "import_report", params };
}
