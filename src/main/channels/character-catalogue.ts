/*
 * Lists, shows and installs the official characters, and refuses the same requests for personas
 * and world books. The three character channels go through openCatalogue, which loads the area,
 * checks the switch, loads the catalogue and then asks for the owner, in that order. Owner and
 * locale are read at each request, so a change of user or language counts from the next call.
 */
import { assistantMembers } from "../../shared/channels/index.ts";
import { requiresLegalKnowledge } from "../legal-kb/index.ts";
import {
  areaOf,
  assertSelectionAllowed,
  type CharacterChannelContext,
  refuse,
  serveGuarded,
} from "./character-guards.ts";

const members = assistantMembers.characterWorlds;

export type CharacterCatalogueContext = CharacterChannelContext & {
  getLocale(): string;
  /** False while the local service stands in for the publisher's, which alone has the law texts. */
  readonly hasService: boolean;
};

export function registerCharacterCatalogueChannels(context: CharacterCatalogueContext): void {
  registerOfficialCharacterHandlers(context);
  registerOfficialContextHandlers(context);
}

function registerOfficialCharacterHandlers(context: CharacterCatalogueContext): void {
  serveGuarded(context, members.listOfficialCharacters).with(async () => {
    const { catalogue, user } = await openCatalogue(context, "CHARACTER_WORLDS_UNAVAILABLE");
    const characters = catalogue.listWithInstallations(user).map((character) => {
      // A listed character need not be installed, so a source is made up from its id in the form
      // that requiresLegalKnowledge reads.
      const source = { kind: "official", officialId: character.id };
      const isMute = !context.hasService && requiresLegalKnowledge({ source });
      // The mark goes on a copy, which leaves the catalogue's own entry as it was.
      return isMute ? { ...character, unavailable: "LEGAL_KB_NEEDS_SERVICE" as const } : character;
    });
    return { ok: true, characters };
  });
  serveGuarded(context, members.getOfficialCharacter).with(async ({ officialId }) => {
    const { catalogue, user } = await openCatalogue(context, "INVALID_INPUT");
    // A value that is not text gives false and a blank one gives an empty string, and both are
    // refused. " tovix-tutor " becomes "tovix-tutor".
    const id = (typeof officialId === "string" && officialId.trim()) || refuse("INVALID_INPUT");
    const character = catalogue.getOfficialCharacterDetail(id, user.locale);
    return { ok: true, character: character ?? refuse("CHARACTER_NOT_FOUND") };
  });
  serveGuarded(context, members.installOfficialCharacter).with(async ({ officialId }) => {
    const { catalogue, user } = await openCatalogue(context, "INVALID_INPUT");
    // The id goes on as it came. An empty result is refused as INVALID_INPUT, so an unknown id has
    // another code here than in getOfficialCharacter.
    return { ok: true, ...(catalogue.installOfficialCharacter(user, officialId) ?? refuse("INVALID_INPUT")) };
  });
}

/** Official personas and world books are switched off. */
function registerOfficialContextHandlers(context: CharacterChannelContext): void {
  for (const member of [
    members.listOfficialPersonas,
    members.getOfficialPersona,
    members.installOfficialPersona,
    members.listOfficialWorldBooks,
    members.getOfficialWorldBook,
    members.installOfficialWorldBook,
  ])
    serveGuarded(context, member).with(() => refuse("FEATURE_DISABLED"));
}

/** Unlike the user's own characters, the catalogue cannot even be read while the feature is off. */
async function openCatalogue(context: CharacterCatalogueContext, codeWithoutOwner: string) {
  const area = await areaOf(context);
  // Stands before loadCatalogue, so that nothing is loaded while the feature is off.
  assertSelectionAllowed(area);
  const catalogue = await area.loadCatalogue();
  // Asked after the waiting is over, so a user who changed meanwhile is the one that counts.
  const ownerScope = area.resolveOwnerScope() || refuse(codeWithoutOwner);
  return { catalogue, user: { repository: area.repository, ownerScope, locale: safeLocale(context) } };
}

/**
 * A locale that is empty or cannot be read must not fail the request, so English takes its place.
 */
function safeLocale(context: CharacterCatalogueContext): string {
  try {
    return context.getLocale() || "en";
  } catch {
    return "en";
  }
}
