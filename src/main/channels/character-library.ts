/*
 * Answers the page's requests for characters, world books and personas, and moves character cards
 * in from files and out to them. Handlers that touch stored data first await ownedAreaOf and pass
 * the ownerScope they get along with each lookup, so a request stays within one owner. An import
 * takes two requests: a preview, and a commit that sends the preview's token back. Bad input and
 * missing records leave through refuse, which is used as an expression that does not return.
 */
import { assistantMembers } from "../../shared/channels/index.ts";
import { textOf } from "../../shared/values/index.ts";
import type { ShellDialogs, ShellPageFiles } from "../../shell/index.ts";
import {
  assertSelectionAllowed,
  type CharacterChannelContext,
  idOf,
  ownedAreaOf,
  refuse,
  serveGuarded,
} from "./character-guards.ts";
import { dialogTexts } from "./dialog-texts.ts";

const members = assistantMembers.characterWorlds;

/**
 * Exactly 64 lowercase hex digits. The anchors matter, since a longer string that merely contains
 * such a run must fail; 64 times "A" fails as well.
 */
const PREVIEW_TOKEN_PATTERN = /^[0-9a-f]{64}$/;

export type CharacterLibraryContext = CharacterChannelContext & {
  readonly shell: {
    readonly dialogs: Pick<ShellDialogs, "open" | "save">;
    readonly pageFiles: ShellPageFiles;
  };
};

export function registerCharacterLibraryChannels(context: CharacterLibraryContext): void {
  serveCharacters(context);
  serveImport(context);
  serveExport(context);
  serveSummaries(context);
}

function serveCharacters(context: CharacterChannelContext): void {
  serveGuarded(context, members.listCharacters).with(async () => {
    const { repository, ownerScope } = await ownedAreaOf(context);
    return { ok: true, characters: repository.characters.list(ownerScope) };
  });
  serveGuarded(context, members.getCharacter).with(async ({ characterId }) => {
    const { repository, ownerScope } = await ownedAreaOf(context);
    const character = repository.characters.get(ownerScope, idOf(characterId));
    return { ok: true, character: character ?? refuse("CHARACTER_NOT_FOUND") };
  });
  // The page offers no choice of greetings.
  serveGuarded(context, members.getGreetings).with(() => ({ ok: true, greetings: [] }));
}

const DUPLICATE_RESOLUTIONS = ["create_copy", "update_existing"] as const;

function serveImport(context: CharacterLibraryContext): void {
  // Gives the first chosen path, or undefined when the dialog answers null or an empty list.
  const pickCard = async () => {
    const { importCard, cardFilter } = dialogTexts();
    const filters = [{ ...cardFilter, extensions: ["json", "png", "apng"] }];
    const options = { ...importCard, files: true, folders: false, filters };
    return (await context.shell.dialogs.open(options))?.[0];
  };
  serveGuarded(context, members.previewCharacterImport).with(async (payload) => {
    const { service, ownerScope, policy } = await ownedAreaOf(context);
    // Both import handlers check the policy; the lists and reads in this file do not, so switching
    // the feature off leaves stored characters within reach.
    assertSelectionAllowed({ policy });
    const dropped = textOf(payload.sourcePath).trim();
    const sourcePath = dropped || (await pickCard());
    if (!sourcePath) return { ok: false, canceled: true };
    // A path from the dialog counts as picked, while a path in the payload counts only if
    // pageFiles knows it. A wasPicked field sent by the page is not read at all, so the page
    // cannot vouch for a path itself.
    const wasPicked = !dropped || context.shell.pageFiles.hasPath(dropped);
    const preview = await service.previewImport({ ownerScope, sourcePath, wasPicked });
    if (!preview.ok) return { ok: false, error: preview.code, fallback: "ordinary_attachment" };
    return preview;
  });
  serveGuarded(context, members.commitCharacterImport).with(async (payload) => {
    const { service, ownerScope, policy } = await ownedAreaOf(context);
    assertSelectionAllowed({ policy });
    const previewToken = textOf(payload.previewToken);
    const wanted = payload.duplicateResolution ?? undefined;
    // An absent choice and an unknown one both give undefined here, and the comparison with wanted
    // below tells them apart: undefined equals undefined and passes, while "replace" differs from
    // undefined and is refused. A null in the payload counts as absent.
    const duplicateResolution = DUPLICATE_RESOLUTIONS.find((known) => known === wanted);
    if (!PREVIEW_TOKEN_PATTERN.test(previewToken)) refuse("INVALID_INPUT");
    if (duplicateResolution !== wanted) refuse("INVALID_INPUT");
    const imported = await service.commitImport({ ownerScope, previewToken, duplicateResolution });
    return { ok: true, ...imported };
  });
}

/** The destination comes from the dialog alone: no payload names one. */
function serveExport(context: CharacterLibraryContext): void {
  serveGuarded(context, members.exportCharacter).with(async (payload) => {
    const { service, ownerScope } = await ownedAreaOf(context);
    const revisionId = idOf(payload.revisionId);
    // The extension becomes the only one in the dialog's filter, so the kind of file is settled
    // before the user chooses a place.
    const { fileName, extension } = service.exportFileName(ownerScope, revisionId);
    const { exportCard, cardFilter } = dialogTexts();
    const chosen = await context.shell.dialogs.save({
      ...exportCard,
      defaultPath: fileName,
      filters: [{ ...cardFilter, extensions: [extension] }],
    });
    if (!chosen) return { ok: false, canceled: true };
    // The chosen path is exchanged for a capability, and exportCharacter gets that instead of the
    // path. The ownerScope still dates from before the dialog, which can stand open for long; if
    // the owner changes meanwhile, the export ends in a refusal.
    const destinationCapability = await service.destinationWriter.approve(chosen);
    return await service.exportCharacter({ ownerScope, revisionId, destinationCapability });
  });
}

function serveSummaries(context: CharacterChannelContext): void {
  serveGuarded(context, members.listWorldBooks).with(async () => {
    const { worldBooks, ownerScope } = await ownedAreaOf(context);
    return { ok: true, worldBooks: worldBooks.list(ownerScope) };
  });
  serveGuarded(context, members.getWorldBook).with(async ({ worldBookId }) => {
    const { worldBooks, ownerScope } = await ownedAreaOf(context);
    return {
      ok: true,
      worldBook: worldBooks.get(ownerScope, idOf(worldBookId)) ?? refuse("WORLD_BOOK_NOT_FOUND"),
    };
  });
  serveGuarded(context, members.getWorldBookRevision).with(async ({ revisionId }) => {
    const { worldBooks, ownerScope } = await ownedAreaOf(context);
    const revision = worldBooks.getRevision(ownerScope, idOf(revisionId));
    return { ok: true, revision: revision ?? refuse("WORLD_BOOK_REVISION_NOT_FOUND") };
  });
  serveGuarded(context, members.listPersonas).with(async () => {
    const { personas, ownerScope } = await ownedAreaOf(context);
    return { ok: true, personas: personas.list(ownerScope) };
  });
  serveGuarded(context, members.getPersona).with(async ({ personaId }) => {
    const { personas, ownerScope } = await ownedAreaOf(context);
    return { ok: true, persona: personas.get(ownerScope, idOf(personaId)) ?? refuse("PERSONA_NOT_FOUND") };
  });
}
