import type { OfficialCharacter, OfficialInstallation } from "../../../shared/channels/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import type { CharacterRevision, CharacterWorldsRepository } from "../library/index.ts";
import type { RevisionSource } from "../plain-data/index.ts";
import { getOfficialCharacter, listOfficialCharacters } from "./characters/catalogue.ts";
import type { OfficialCharacterEntry } from "./characters/records.ts";

/** Whose library, and the language of their page. */
export interface CatalogueUser {
  readonly repository: Pick<CharacterWorldsRepository, "characters">;
  readonly ownerScope: string;
  readonly locale: string;
}

type Edition = Pick<OfficialCharacterEntry, "version" | "locale">;

export function listWithInstallations(user: CatalogueUser): OfficialCharacter[] {
  const revisions = installedOfficialRevisions(user);
  return listOfficialCharacters(user.locale).map((summary) => {
    const installed = revisions.get(summary.id);
    return {
      ...summary,
      installedCharacterId: installed?.characterId ?? null,
      currentRevisionId: installed?.id ?? null,
      installedVersion: Number(installed?.source.officialVersion) || 0,
      installedLocale: textOf(installed?.source.officialLocale),
      updateAvailable: installed !== undefined && !isUpToDate(installed, summary),
    };
  });
}

/**
 * Adds the character to the library, or brings the installed one up to date. Null for an id that the catalogue
 * lacks. Nothing waits between the look and the write, so a second installation finds the first.
 */
export function installOfficialCharacter(user: CatalogueUser, id: unknown): OfficialInstallation | null {
  const entry = getOfficialCharacter(id, user.locale);
  if (!entry) return null;
  const { characterId, id: revisionId, displayName } = ensureInstalled(user, entry);
  return { characterId, revisionId, displayName, official: true, version: entry.version };
}

/** Other areas trust this record: the legal knowledge pack goes by its `officialId`. */
export function officialSource({ id, version, locale }: OfficialCharacterEntry): RevisionSource {
  const official = { officialId: id, officialVersion: version, officialLocale: locale };
  return { kind: "official", format: "tovix", container: "json", ...official };
}

function ensureInstalled(user: CatalogueUser, entry: OfficialCharacterEntry): CharacterRevision {
  const { characters } = user.repository;
  const content = { ownerScope: user.ownerScope, canonical: entry.canonical, source: officialSource(entry) };
  const installed = installedOfficialRevisions(user).get(entry.id);
  if (!installed) return characters.create(content).revision;
  if (isUpToDate(installed, entry)) return installed;
  return characters.createRevision({
    ...content,
    entityId: installed.characterId,
    baseRevisionId: installed.id,
  });
}

function isUpToDate({ source }: CharacterRevision, { version, locale }: Edition): boolean {
  return Number(source.officialVersion) >= version && source.officialLocale === locale;
}

/** By official id; of two copies, the one that was changed last. */
export function installedOfficialRevisions({
  repository: { characters },
  ownerScope,
}: Omit<CatalogueUser, "locale">) {
  const installed = new Map<string, CharacterRevision>();
  for (const { currentRevisionId } of characters.list(ownerScope)) {
    // The user's own cards may be megabytes each, so they are not unpacked.
    if (characters.rows.head(ownerScope, currentRevisionId)?.source_kind !== "official") continue;
    const revision = characters.getRevision(ownerScope, currentRevisionId);
    const officialId = textOf(revision?.source.officialId);
    if (revision && officialId && !installed.has(officialId)) installed.set(officialId, revision);
  }
  return installed;
}
