/*
 * Reduces a turn's character binding to a small section for the session summary, and later renders
 * a stored section as one line of text. Between the two the section lives in storage as a loose
 * record, so the formatter does not rely on how it was built and checks its shape again before any
 * value reaches the line.
 */
import { type LooseRecord, listOf, textOf } from "../../../shared/values/index.ts";
import type { TurnBinding } from "../../store/index.ts";

const MAX_SUMMARY_SECTION_BYTES = 1024;
const SHOWN_ID_UNITS = 8;
const CHARACTER_WORLDS_SUMMARY_KEYS = [
  ...[
    "schemaVersion",
    "mode",
    "bindingVersion",
    "previewVersion",
    "characterRevisionId",
    "personaRevisionId",
  ],
  ...["worldBookRevisionIds", "compatibilityProfile"],
];

/** Ids and versions only: the words of a card in a summary would bring back an old role after a switch. */
export type CharacterSection = LooseRecord;

/** Null for a turn without a character. */
export function characterWorldsSummarySection(snapshot: TurnBinding | null): CharacterSection | null {
  // A binding in any other state counts as no character.
  if (snapshot?.snapshotStatus !== "ready") return null;
  const { schemaVersion, mode, bindingVersion, characterRevisionId, personaRevisionId } = snapshot;
  const section = {
    ...{ schemaVersion, mode, bindingVersion, characterRevisionId, personaRevisionId },
    compatibilityProfile: snapshot.compatibilityProfile,
    ...(snapshot.schemaVersion === 2 && {
      previewVersion: snapshot.previewVersion,
      worldBookRevisionIds: snapshot.worldBookBindings.map((book) => book.worldBookRevisionId),
    }),
  };
  // Measured in UTF-8 bytes of the JSON. A section over the limit is dropped whole, since cutting
  // it could leave ids that belong to no revision.
  return Buffer.byteLength(JSON.stringify(section)) <= MAX_SUMMARY_SECTION_BYTES ? section : null;
}

/** One line; empty for a stored section that holds anything else. */
export function formatCharacterWorldsSummary(section: CharacterSection): string {
  if (!isMetadataOnlyCharacterSection(section)) return "";
  const short = (id: unknown) => textOf(id).slice(0, SHOWN_ID_UNITS);
  const books = listOf(section.worldBookRevisionIds).map(short).join("/");
  const pins = [
    section.characterRevisionId ? `character ${short(section.characterRevisionId)}` : "native Tovix",
    section.personaRevisionId && `persona ${short(section.personaRevisionId)}`,
    books && `books ${books}`,
  ];
  // Empty pins are filtered out, so a section without persona or books reads "(character
  // 01234567)" with no stray commas.
  return `Character Worlds: active binding v${section.bindingVersion} (${pins.filter(Boolean).join(", ")})`;
}

/**
 * One unknown key rejects the whole section, and a version must be an integer because it is
 * printed unshortened. Books may be absent, as in sections of schema 1, but null fails. At least
 * one id must be set, so a native section with no persona or books yields no line.
 */
function isMetadataOnlyCharacterSection(section: CharacterSection): boolean {
  const { mode, bindingVersion, worldBookRevisionIds: books = [] } = section;
  const ids = [section.characterRevisionId, section.personaRevisionId];
  return (
    Object.keys(section).every((key) => CHARACTER_WORLDS_SUMMARY_KEYS.includes(key)) &&
    (mode === "character" || mode === "native") &&
    Number.isInteger(bindingVersion) &&
    ids.every((id) => id === null || typeof id === "string") &&
    Array.isArray(books) &&
    books.every(textOf) &&
    [...ids, ...books].some(Boolean)
  );
}
